/*
 * Draws the rows of the "@" menu at the caret, with an icon for the kind of target and a footer
 * that explains the active row. It keeps no state: the items, the active index and the open flag
 * come from the caller, and hovering or selecting is reported back by index. The order of the
 * items must therefore be the one the caller uses to resolve that index.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { CaretMenu, CaretOption } from './caret-menu.tsx';
import type { AnchorRef } from './inline-slash.ts';
import type { MentionItem } from './mention-items.ts';

export interface ResourceMentionMenuProps {
  id: string;
  open: boolean;
  items: readonly MentionItem[];
  activeIndex: number;
  anchorRef: AnchorRef;
  onHover: (index: number) => void;
  onSelect: (index: number) => void;
}

/**
 * The keys of this table and the next are the kinds of a mention target, so a new kind needs an
 * entry in both.
 */
const ICONS = { file: 'file', template: 'edit', resource: 'link' } as const;
const HINTS = {
  file: 'composer.fileMentionHint',
  template: 'composer.resourceMentionTemplateHint',
  resource: 'composer.resourceMentionHint',
} as const;

export function ResourceMentionMenu(props: ResourceMentionMenuProps) {
  const { id, open, items, activeIndex, anchorRef, onHover, onSelect } = props;
  const { t } = useI18n();
  // A row with an unavailableReason is dimmed and marked as disabled but still gets onSelect, so
  // the receiver has to refuse it.
  const rows = items.map(({ key, label, hint, unavailableReason, target }, index) => {
    return (
      <CaretOption
        key={key}
        menuId={id}
        active={index === activeIndex}
        testId={`resource-mention-item-${index}`}
        aria-disabled={unavailableReason !== undefined}
        {...{ index, onHover, onSelect }}
      >
        <Icon name={ICONS[target.kind]} className="text-muted-foreground" />
        <span className={cn('min-w-0 truncate', unavailableReason && 'opacity-50')}>{label}</span>
        {target.kind === 'template' && (
          <span
            data-testid={`resource-mention-template-badge-${index}`}
            className="shrink-0 rounded-code border border-border px-1 text-tiny"
          >
            {t('composer.resourceMentionTemplateBadge')}
          </span>
        )}
        <span className="ml-auto max-w-[45%] shrink-0 truncate pl-2 text-meta text-muted-foreground">
          {unavailableReason ?? hint}
        </span>
      </CaretOption>
    );
  });
  // With no items there is no active row, and the hint for resources stands in: items[0] of an
  // empty list is undefined.
  const hint = HINTS[items[activeIndex]?.target.kind ?? 'resource'];
  return (
    <CaretMenu
      {...{ id, open, activeIndex, anchorRef, rows }}
      label={t('composer.resourceMentionLabel')}
      testId="resource-mention-menu"
      footer={<span data-testid="resource-mention-hint">{t(hint)}</span>}
    />
  );
}
