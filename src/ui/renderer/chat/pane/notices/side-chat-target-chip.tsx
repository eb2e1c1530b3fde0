/*
 * Shows the surface that a side chat is about as a chip with an icon, a name, an optional detail
 * and an optional remove button. It holds no state, and removal is left to the caller.
 */
import { useI18n } from '../../../i18n-provider.tsx';
import { Icon } from '../../../kit/icon.tsx';

/**
 * kind and tabId are also written to data attributes. detailTitle is the tooltip of detail and has
 * no effect without it.
 */
export interface SideChatTarget {
  kind: string;
  tabId: string;
  name: string;
  detail?: string;
  detailTitle?: string;
}

interface SideChatTargetChipProps {
  surface: SideChatTarget;
  /**
   * Leaving this out hides the button, which makes the chip fixed.
   */
  onRemove?: () => void;
}

/** The page or terminal that a side chat is about. */
export function SideChatTargetChip({ surface, onRemove }: SideChatTargetChipProps) {
  const { t } = useI18n();
  const { kind, tabId, name, detail, detailTitle } = surface;
  // The kind 'browser' gets a globe, and any other kind falls back to the terminal icon. The name
  // and detail are truncated, so a long one does not wrap.
  return (
    <span
      data-testid="side-chat-target"
      data-surface-kind={kind}
      data-tab-id={tabId}
      title={t('sideChatTarget.label')}
      className="flex h-8 max-w-full items-center gap-1.5 self-start rounded-control bg-secondary px-2 text-ui"
    >
      <Icon name={kind === 'browser' ? 'globe' : 'terminal'} className="text-muted-foreground" />
      <span data-testid="side-chat-target-name" className="truncate">
        {name}
      </span>
      {detail && (
        <span
          data-testid="side-chat-target-detail"
          title={detailTitle}
          className="truncate text-meta text-muted-foreground"
        >
          {detail}
        </span>
      )}
      {onRemove && (
        <button
          type="button"
          data-testid="side-chat-target-remove"
          aria-label={t('sideChatTarget.remove')}
          onClick={onRemove}
          className="flex size-6 items-center justify-center rounded-control hover:bg-accent"
        >
          <Icon name="close" className="size-3.5!" />
        </button>
      )}
    </span>
  );
}
