import type { ComponentType } from 'react';
import { cn } from '../../kit/class-names.ts';
import { icons } from '../../kit/icon.tsx';

// A plugin says what stands for it: up to four characters, or the name of an icon of the set, which is loaded when it is
// first needed.

export type PluginIcon = ComponentType<{ className?: string }>;

interface IconSource {
  icon?: string | undefined;
  iconText?: string | undefined;
}

const defaultIcon = icons.plugin as PluginIcon;
const textIcons = new Map<string, PluginIcon>();
const namedIcons = new Map<string, Promise<PluginIcon>>();

const MAX_CHARACTERS = 4;
/** In em of the surrounding text, by the number of characters. */
const FONT_SIZES = ['1em', '1em', '0.8em', '0.6em', '0.5em'];

export function pluginIcon({ icon, iconText }: IconSource): PluginIcon | Promise<PluginIcon> {
  if (iconText) return textIcon(Array.from(iconText).slice(0, MAX_CHARACTERS).join(''));
  return icon ? namedIcon(icon) : defaultIcon;
}

function textIcon(text: string): PluginIcon {
  const known = textIcons.get(text);
  if (known) return known;
  const made: PluginIcon & { displayName?: string } = ({ className }) => (
    <span
      role="img"
      aria-label={text}
      className={cn('inline-flex size-4 shrink-0 items-center justify-center leading-none font-bold', className)}
    >
      <span style={{ fontSize: FONT_SIZES[Array.from(text).length] }}>{text}</span>
    </span>
  );
  made.displayName = `PluginTextIcon(${text})`;
  textIcons.set(text, made);
  return made;
}

function namedIcon(name: string): Promise<PluginIcon> {
  const known = namedIcons.get(name);
  if (known) return known;
  const loading = import('./all-icons.ts').then(
    ({ icons: all }) => (Object.hasOwn(all, name) ? (all[name as keyof typeof all] as PluginIcon) : defaultIcon),
    () => {
      namedIcons.delete(name); // the next view tries again
      return defaultIcon;
    },
  );
  namedIcons.set(name, loading);
  return loading;
}
