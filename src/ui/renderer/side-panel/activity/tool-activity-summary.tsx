/*
 * Renders a digest of tool activity as a grid of counters followed by short lists of the items
 * behind them. The summary and its rows share one set of callbacks, which is passed down
 * unchanged. How a row behaves depends on the section it stands in and on whether its item has a
 * target: it is either plain text or a button with a context menu. `ActivityRow` is exported and
 * can be used without the summary.
 */
import type { ActivityItem, ToolActivityDigest } from '../../chat/pane/activity/tool-activity-digest.ts';
import { useNativeContextMenu } from '../../hooks/native-menus.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon, type IconName } from '../../kit/icon.tsx';
import { ActivityStatus } from './activity-status.tsx';

/**
 * The limit for each section, not for the summary as a whole.
 */
const SHOWN_ITEMS = 5;

/**
 * Each entry holds the digest field, the translation key and the icon. The grid appears once any
 * count is above zero, and then shows the zero counts too. `satisfies` checks the field and icon
 * names while `as const` keeps them exact enough to index the digest.
 */
const COUNTERS = [
  ['toolCallCount', 'toolCallsTitle', 'tool'],
  ['pluginCallCount', 'pluginCallsTitle', 'plugin'],
  ['mcpCallCount', 'mcpCallsTitle', 'database'],
  ['readFileCount', 'readFilesTitle', 'document'],
  ['changedFileCount', 'changedFilesTitle', 'editFile'],
  ['fetchedPageCount', 'fetchedPagesTitle', 'globe'],
] as const satisfies readonly (readonly [keyof ToolActivityDigest, string, IconName])[];

/**
 * The third value tells how the rows open: 'closed' rows are not clickable, 'file' rows open a
 * path and 'web' rows open an address.
 */
const SECTIONS = [
  ['pluginCalls', 'pluginCallsTitle', 'closed'],
  ['mcpCalls', 'mcpCallsTitle', 'closed'],
  ['readFiles', 'readFilesTitle', 'file'],
  ['changedFiles', 'changedFilesTitle', 'file'],
  ['fetchedPages', 'fetchedPagesTitle', 'web'],
] as const;

export interface ActivityActions {
  onOpenItem: (target: string, isWeb: boolean) => void;
  /**
   * Called on a double click. Without it `onOpenItem` takes its place, and as the browser sends
   * two clicks before a double click, opening the same target repeatedly must do no harm.
   */
  onOpenItemPinned?: (target: string, isWeb: boolean) => void;
  /**
   * Reaches the context menu of web rows only; without it that entry is left out.
   */
  onOpenItemInSystemApp?: (target: string) => void;
  /**
   * Its presence decides whether the button below the lists is shown.
   */
  onOpenActivityTab?: () => void;
}

/** What the agent touched in a conversation, in short. */
export function ToolActivitySummary({ activity, ...actions }: { activity: ToolActivityDigest } & ActivityActions) {
  const { t } = useI18n();
  const { onOpenActivityTab } = actions;
  return (
    <section className="flex flex-col gap-3 p-3">
      {COUNTERS.some(([count]) => activity[count] > 0) && (
        <dl className="grid grid-cols-3 gap-2 @min-[32rem]:grid-cols-6">
          {COUNTERS.map(([count, title, icon]) => (
            <div key={count} className="flex flex-col gap-0.5">
              <dt className="order-2 truncate text-meta text-muted-foreground" title={t(`toolActivity.${title}`)}>
                {t(`toolActivity.${title}`)}
              </dt>
              <dd className="flex items-center gap-1.5 text-ui font-medium tabular-nums">
                <Icon name={icon} className="text-muted-foreground" />
                {activity[count]}
              </dd>
            </div>
          ))}
        </dl>
      )}
      {SECTIONS.map(([list, title, opens]) => {
        const items = activity[list].slice(0, SHOWN_ITEMS);
        // An empty section disappears together with its heading.
        if (items.length === 0) return null;
        return (
          <div key={list}>
            <h3 className="flex items-center gap-1.5 pb-1 text-meta font-medium text-muted-foreground">
              {t(`toolActivity.${title}`)}
              <span className="rounded-full border border-border px-1.5 text-tiny tabular-nums">{items.length}</span>
            </h3>
            {items.map((item) => (
              <ActivityRow key={item.id} item={item} opens={opens} {...actions} />
            ))}
          </div>
        );
      })}
      {onOpenActivityTab && (
        <Button
          size="sm"
          variant="outline"
          className="self-start"
          data-testid="tool-activity-open-tab"
          onClick={onOpenActivityTab}
        >
          {t('toolActivity.openAll')}
        </Button>
      )}
    </section>
  );
}

interface ActivityRowProps extends ActivityActions {
  item: ActivityItem;
  /**
   * Defaults to 'closed', so a caller has to ask for a clickable row.
   */
  opens?: 'closed' | 'file' | 'web';
}

export function ActivityRow({ item, opens = 'closed', ...actions }: ActivityRowProps) {
  const { t } = useI18n();
  const openMenu = useNativeContextMenu();
  const { id, label, detail, status, operation, target } = item;
  const isWeb = opens === 'web';
  const { onOpenItem, onOpenItemPinned = onOpenItem, onOpenItemInSystemApp } = actions;
  // Shared by the plain and the clickable form, so both look alike and carry the same test id. The
  // tooltip includes the detail even for web rows, which do not show it in the row.
  const row = {
    'data-testid': `tool-activity-item-${id}`,
    title: detail ? `${label}\n${detail}` : label,
    className: 'flex min-h-8 w-full items-center gap-2 rounded-control px-2 py-0.5 text-left text-ui',
  };
  const content = (
    <>
      <span className="min-w-0 flex-1">
        <span className="block truncate">{label}</span>
        {detail && !isWeb && <span className="block truncate text-meta text-muted-foreground">{detail}</span>}
      </span>
      {operation && status === 'done' && (
        <span
          data-testid="tool-activity-operation"
          className="shrink-0 rounded-code border border-border px-1 text-tiny text-muted-foreground"
        >
          {t(`chatPreviewRail.fileOperation.${operation}`)}
        </span>
      )}
      <ActivityStatus status={status} />
    </>
  );
  // A file or web item without a target has nothing to open and is drawn as plain text as well.
  if (opens === 'closed' || !target) return <div {...row}>{content}</div>;
  // The same function serves both copy entries; just the menu key differs, 'action.copy-url' for
  // web rows and 'action.copy-path' for files.
  const copy = () => void navigator.clipboard.writeText(target);
  return (
    <button
      type="button"
      {...row}
      className={`focus-inside ${row.className} hover:bg-accent/60`}
      onClick={() => onOpenItem(target, isWeb)}
      onDoubleClick={() => onOpenItemPinned(target, isWeb)}
      onContextMenu={(event) =>
        openMenu(event, 'action-item', {
          ...(isWeb && onOpenItemInSystemApp && { 'action.open-system': () => onOpenItemInSystemApp(target) }),
          [isWeb ? 'action.copy-url' : 'action.copy-path']: copy,
        })
      }
    >
      {content}
    </button>
  );
}
