/*
 * Lists the targets as buttons, in the order given, and marks the selected one. The list keeps no
 * selection itself: a click reports the id, and the mark moves when the caller passes a new
 * selectedId. A row for a URL can also open a native menu.
 */
import { useNativeContextMenu } from '../../hooks/native-menus.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { fileIconForName, type PreviewTarget, previewTargetIcon } from './preview-target.ts';

export interface PreviewTargetListProps {
  targets: readonly PreviewTarget[];
  selectedId: string | undefined;
  rowTestId: string;
  onSelect: (id: string) => void;
  /**
   * Without it, rows for URLs get no menu at all, so copying the URL from there is gone too.
   */
  onOpenUrlInSystemApp?: (url: string) => void;
}

export function PreviewTargetList(props: PreviewTargetListProps) {
  const { targets, selectedId, rowTestId, onSelect, onOpenUrlInSystemApp } = props;
  const { t } = useI18n();
  const openMenu = useNativeContextMenu();
  return (
    <ul className="flex flex-col p-1">
      {targets.map((target) => {
        const { id, kind, title, subtitle, sourceLabel, status } = target;
        // False for other kinds and for a URL of origin 'address'; the filter below drops it, so
        // no separator is left hanging. With the source 'Web' and no subtitle, such a row reads
        // just 'Web'.
        const origin = kind === 'url' && target.origin !== 'address' && t(`chatPreviewRail.urlOrigin.${target.origin}`);
        // Also used in the tooltip, which keeps the full text when the row is truncated.
        const detail = [subtitle || sourceLabel, origin].filter(Boolean).join(' · ');
        const isSelected = id === selectedId;
        return (
          <li key={id}>
            <button
              type="button"
              data-testid={rowTestId}
              aria-current={isSelected || undefined}
              title={`${title}\n${detail}`}
              onClick={() => onSelect(id)}
              onContextMenu={(event) => {
                // Returns before the event is touched, so a right click on such a row goes on as
                // usual.
                if (kind !== 'url' || !onOpenUrlInSystemApp) return;
                openMenu(event, 'action-item', {
                  'action.open-system': () => onOpenUrlInSystemApp(target.url),
                  'action.copy-url': () => void navigator.clipboard.writeText(target.url),
                });
              }}
              className={cn(
                'focus-inside flex min-h-11 w-full items-center gap-2 rounded-control px-2 py-1 text-left text-ui hover:bg-accent/60',
                isSelected && 'bg-accent',
              )}
            >
              <Icon
                name={kind === 'file' ? fileIconForName(title) : previewTargetIcon(kind)}
                className="text-muted-foreground"
              />
              <span className="min-w-0 flex-1">
                <span className="block truncate">{title}</span>
                {detail !== title && <span className="block truncate text-meta text-muted-foreground">{detail}</span>}
              </span>
              {status && <TargetStatus status={status} />}
            </button>
          </li>
        );
      })}
    </ul>
  );
}

/**
 * Translates the three statuses that it knows and shows another one as it came. The status 'error'
 * is looked up under the key 'failed'.
 */
function TargetStatus({ status }: { status: string }) {
  const { t } = useI18n();
  const isKnown = status === 'error' || status === 'running' || status === 'cancelled';
  return (
    <span className={cn('shrink-0 text-meta', status === 'error' ? 'text-destructive' : 'text-muted-foreground')}>
      {isKnown ? t(`toolGroupCard.${status === 'error' ? 'failed' : status}`) : status}
    </span>
  );
}
