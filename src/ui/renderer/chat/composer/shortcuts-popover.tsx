/*
 * Puts a keyboard button in the composer that opens a short list of shortcuts. The actions are
 * fixed in a table, while the keys beside them are looked up by id when a row renders, so the
 * table itself names no keys.
 */
import type { ShortcutId } from '../../../../shared/shortcuts.ts';
import { useShortcutLabel } from '../../hooks/shortcut-store.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { Kbd } from '../../kit/kbd.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover.tsx';

/**
 * Each pair is a shortcut's id and the translation key of its description, in the order shown. The
 * id is also the React key, so it may appear only once.
 */
const ROWS: readonly (readonly [ShortcutId, string])[] = [
  ['composer.send', 'bottomActionRow.shortcutSend'],
  ['composer.newline', 'bottomActionRow.shortcutNewline'],
  ['composer.sendNow', 'bottomActionRow.shortcutImmediate'],
  ['composer.stop', 'bottomActionRow.shortcutCancel'],
  ['app.commandPalette', 'bottomActionRow.shortcutPalette'],
];

export function ShortcutsPopover() {
  const { t } = useI18n();
  // One text serves as tooltip, as accessible name of button and popover, and as heading.
  const title = t('bottomActionRow.shortcuts');
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button
          variant="ghost"
          size="icon-xs"
          className="size-8 text-muted-foreground"
          aria-label={title}
          title={title}
          data-testid="composer-shortcuts-button"
        >
          <Icon name="keyboard" />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        side="top"
        align="end"
        aria-label={title}
        data-testid="composer-shortcuts-popover"
        className="w-64 p-3"
      >
        <p className="mb-2 font-medium">{title}</p>
        <dl className="flex flex-col gap-1.5">
          {ROWS.map(([id, labelKey]) => (
            <ShortcutRow key={id} id={id} label={t(labelKey)} />
          ))}
        </dl>
      </PopoverContent>
    </Popover>
  );
}

/**
 * A component of its own so that each row calls the hook at its top level, not inside the map
 * callback.
 */
function ShortcutRow({ id, label }: { id: ShortcutId; label: string }) {
  // With an empty label the description stays and the key cap is left out.
  const keys = useShortcutLabel(id);
  return (
    <div className="flex items-center gap-2">
      <dt className="min-w-0 flex-1">{label}</dt>
      <dd>{keys && <Kbd>{keys}</Kbd>}</dd>
    </div>
  );
}
