/*
 * Draws a plugin's icon, with the general plugin icon in its place while a named one loads.
 */
import { createElement, useEffect, useState } from 'react';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { type PluginIcon, pluginIcon } from './plugin-icon.tsx';

export function PluginIconView({
  icon,
  iconText,
  className,
}: {
  icon?: string;
  iconText?: string;
  className?: string;
}) {
  const source = pluginIcon({ icon, iconText });
  const [loaded, setLoaded] = useState<{ from: unknown; icon: PluginIcon }>();
  useEffect(() => {
    if (!(source instanceof Promise)) return undefined;
    // Cleared on unmount or when the source changes, so that a late drawing is dropped.
    let wanted = true;
    void source.then((drawing) => {
      if (wanted) setLoaded({ from: source, icon: drawing });
    });
    return () => {
      wanted = false;
    };
  }, [source]);
  // A loaded drawing counts only for the promise it came from, so a changed icon name does not
  // show the previous drawing.
  const Drawing = source instanceof Promise ? (loaded?.from === source ? loaded.icon : undefined) : source;
  if (!Drawing) return <Icon name="plugin" className={className} data-loading="" />;
  return createElement(Drawing, { className: cn('size-4 shrink-0', className) });
}
