/*
 * Puts the whole tree together. The flat list from useTreeRows is measured, useRowWindow picks the
 * range in sight, and drawRows draws it along with a few rows that must stay. Scrolling, keys,
 * focus and the context menu are handled once on the scroller, which finds the row by its
 * data-tree-key. Kept here are the key of the row being renamed, the row focused last and the
 * time.
 */
import { type KeyboardEvent, use, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { type WindowServices, WindowServicesContext } from '../../shell/window-services.ts';
import { drawRows } from './draw-rows.tsx';
import { rowHandlers } from './row-handlers.ts';
import { useRowWindow } from './row-window.ts';
import { TreeActions } from './tree-actions.ts';
import { type TreeContextValue, TreeContextProvider } from './tree-context.ts';
import { sessionKey, surfaceKey } from './tree-entries.ts';
import { treeGuides } from './tree-guides.ts';
import { isTreeItem, treeKeyAction } from './tree-keys.ts';
import { useRowView } from './tree-row-view.tsx';
import { rowHeight, type TreeRow } from './tree-rows.ts';
import { useCurrentPlace } from './use-current-place.ts';
import { askForMenu, useRowMenus } from './use-row-menus.ts';
import { useTreeRows } from './use-tree-rows.ts';

const MINUTE_MS = 60_000;

// Projects, conversations, pages and terminals in one tree.
export function SidebarTree({ onDone }: { onDone: () => void }) {
  const { t } = useI18n();
  const now = useNow();
  const services = use(WindowServicesContext) as WindowServices;
  const scroller = useRef<HTMLDivElement>(null);
  const { rows, list, shownRoot, expanded, pinned, toggleSession, showMore } = useTreeRows(now);
  // The key of the row whose name is being edited. It is a single value, so no two rows are
  // renamed at once.
  const [renaming, rename] = useState<string>();
  const tabStop = useTabStop(rows);

  const heights = useMemo(() => rows.map(rowHeight), [rows]);
  // Joined into one string for each row, because memoized rows compare strings by value, while a
  // new array would count as a change each time.
  const guides = useMemo(() => treeGuides(rows).map((columns) => columns.join(' ')), [rows]);
  const { range, offsets, look, toStart } = useRowWindow(scroller, heights);
  useLayoutEffect(toStart, [toStart, list, shownRoot]); // another list begins at its beginning

  // A new value here draws every row that reads the context anew, so it may depend only on things
  // that seldom change. The state setter `rename` is missing from the list because React keeps it
  // the same.
  const context = useMemo(
    (): TreeContextValue => ({
      actions: new TreeActions(services, onDone, rename),
      toggleSession,
      openMenu: askForMenu,
      endRename(key, focusIsFree) {
        // Drawn at once, so that the rename field is gone from the page before the focus moves to
        // the row.
        flushSync(() => rename(undefined));
        if (focusIsFree) focusIn(scroller.current, key);
      },
    }),
    [services, onDone, toggleSession],
  );
  const { actions } = context;
  const openMenu = useRowMenus(actions);

  // The index must lie within the rows.
  const focusRow = (index: number) => {
    const { key } = rows[index]!;
    flushSync(() => tabStop.set(key)); // a row out of sight is drawn for it
    focusIn(scroller.current, key);
  };
  // Climbs to the nearest element with a key. Outside any row the key is undefined and the result
  // is -1, so looking up the row gives undefined.
  const indexOf = (target: EventTarget) => {
    const key = (target as Element).closest<HTMLElement>('[data-tree-key]')?.dataset.treeKey;
    return rows.findIndex((row) => row.key === key);
  };
  const pressKey = (event: KeyboardEvent<HTMLElement>) => {
    const item = event.target as HTMLElement;
    // Looks at the target itself, not at what surrounds it. A key typed into a text field inside a
    // row thus finds no row and is left to the field.
    const row = item.dataset.treeKey === undefined ? undefined : rows[indexOf(item)];
    if (!row) return;
    const handlers = {
      ...rowHandlers(row, actions, { expanded, toggleSession, showMore, rename }),
      menu: () => askForMenu(item),
    };
    const action = treeKeyAction(event, rows, rows.indexOf(row), handlers, focusRow);
    // Keys without an action here keep their usual effect in the browser.
    if (!action) return;
    event.preventDefault();
    action();
  };

  const view = useRowView({ now, expanded, pinned, renaming, hasSections: list === 'project', showMore });
  const draw = (index: number) => {
    const row = rows[index]!;
    const { key: rowKey, level } = row;
    return view(row, { rowKey, level, guides: guides[index]!, isTabStop: index === tabStop.index });
  };
  // The slice starts at 0, so its indexes are those of `rows`. With headers at 0 and 8 and a range
  // from 12 this gives 8, and with no header above it gives -1.
  const sectionAbove = rows.slice(0, range.from).findLastIndex(({ type }) => type === 'header');
  // Kept beside the range: focusRow counts on the tab stop being drawn even when it is far out of
  // sight.
  const kept = [tabStop.index, sectionAbove];
  return (
    <TreeContextProvider value={context}>
      <div
        ref={scroller}
        role="tree"
        aria-label={t('sidebar.treeAriaLabel')}
        data-testid="sidebar-tree"
        data-tour-anchor="chat-history"
        className={cn('min-h-0 flex-1 scroll-py-10 overflow-x-hidden overflow-y-auto', list === 'group' && 'mt-2')}
        onScroll={look}
        onKeyDown={pressKey}
        onFocus={({ target: { dataset } }) => dataset.treeKey && tabStop.set(dataset.treeKey)}
        onContextMenu={(event) => openMenu(event, rows[indexOf(event.target)])}
      >
        {drawRows({ rows, offsets, range, kept, draw })}
      </div>
    </TreeContextProvider>
  );
}

/**
 * A key may hold characters that mean something in a selector, hence the escape. If the row is not
 * drawn, nothing happens.
 */
function focusIn(tree: HTMLElement | null, key: string): void {
  tree?.querySelector<HTMLElement>(`[data-tree-key="${CSS.escape(key)}"]`)?.focus();
}

/** The Tab key comes to the row that had the focus last, at first to what the window shows. */
function useTabStop(rows: readonly TreeRow[]) {
  // A key and not an index, so that the tab stop stays with its row when the list changes.
  const [last, set] = useState<string>();
  const { sessionId, surface } = useCurrentPlace();
  const indexOf = (key: string | undefined) => (key === undefined ? -1 : rows.findIndex((row) => row.key === key));
  // The order is the preference. If nothing had the focus yet and the open conversation is row 4,
  // this is [-1, 4, -1] and 4 is taken. If none is found, the first tree item stands in, and a
  // list without one gives -1.
  const candidates = [last, sessionId && sessionKey(sessionId), surface && surfaceKey(surface)].map(indexOf);
  const index = candidates.find((candidate) => candidate !== -1) ?? rows.findIndex(isTreeItem);
  return { index, set };
}

function useNow(): number {
  const [now, setNow] = useState(Date.now);
  // The time goes into the rows and their view, so both follow the clock even when nothing else
  // happens. The timer ends with the tree.
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), MINUTE_MS);
    return () => clearInterval(timer);
  }, []);
  return now;
}
