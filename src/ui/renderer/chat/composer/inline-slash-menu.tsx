/*
 * Draws the popup list for a slash typed in the text, and keeps no state of its own. Items and the
 * active index come in as props; hovering and choosing go back out as row numbers. Each category
 * supplies the icon and the name at the end of its row.
 */
import { useNativeContextMenu } from '../../hooks/native-menus.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { CaretMenu, CaretOption } from './caret-menu.tsx';
import type { AnchorRef, InlineSlashItem } from './inline-slash.ts';
import { SLASH_CATEGORIES } from './slash-categories.ts';

export interface InlineSlashMenuProps {
  id: string;
  open: boolean;
  items: readonly InlineSlashItem[];
  activeIndex: number;
  anchorRef: AnchorRef;
  onHover: (index: number) => void;
  onSelect: (index?: number) => void;
}

export function InlineSlashMenu(props: InlineSlashMenuProps) {
  const { id, open, items, activeIndex, anchorRef, onHover, onSelect } = props;
  const { t } = useI18n();
  const openContextMenu = useNativeContextMenu();
  // The position in items is the row's identity for highlight, hover and selection, so rows must
  // be neither filtered nor reordered here. The context menu passes its index explicitly, because
  // the row that was right-clicked need not be the active one. Copying takes the label and leaves
  // the draft as it is.
  const rows = items.map(({ key, category, label, hint }, index) => {
    const { icon, labelKey } = SLASH_CATEGORIES[category];
    return (
      <CaretOption
        key={key}
        menuId={id}
        active={index === activeIndex}
        testId={`inline-slash-item-${index}`}
        onContextMenu={(event) =>
          openContextMenu(event, 'command-item', {
            'command.activate': () => onSelect(index),
            'command.copy': () => void navigator.clipboard.writeText(label),
          })
        }
        {...{ index, onHover, onSelect }}
      >
        <Icon name={icon} className="text-muted-foreground" />
        <span className={cn('max-w-[60%] shrink-0 truncate', category === 'command' && 'font-mono')}>{label}</span>
        {hint && <span className="min-w-0 truncate text-meta text-muted-foreground">{hint}</span>}
        <span className="ml-auto shrink-0 pl-2 text-meta text-muted-foreground">{t(labelKey)}</span>
      </CaretOption>
    );
  });
  return (
    <CaretMenu
      {...{ id, open, activeIndex, anchorRef, rows }}
      label={t('slashPicker.inlineLabel')}
      testId="inline-slash-menu"
      footer={t('slashPicker.inlineHint')}
    />
  );
}
