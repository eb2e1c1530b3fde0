/*
 * Gives the bookmark button, the search and the zoom for the page of one tab. None of them changes
 * the page itself: each sends a request through the api, hands the promise to ask, and shows what
 * the next state says. Requests for the search and the zoom name the document generation beside
 * the tab, so they are tied to the document the user saw. Only the search remembers something,
 * namely what it last looked for and where.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  BROWSER_WORKSPACE_LIMITS,
  type BrowserTabTarget,
  type BrowserWorkspaceState,
  type BrowserWorkspaceTab,
} from '../../../../shared/browser-workspace.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button, type ButtonProps } from '../../kit/button.tsx';
import { Input } from '../../kit/form.tsx';
import { Icon, type IconName } from '../../kit/icon.tsx';
import type { BrowserWorkspaceApi } from './browser-workspace-store.ts';
import type { WorkspaceRequests } from './workspace-requests.ts';

interface PageToolsProps {
  api: BrowserWorkspaceApi;
  tab: BrowserWorkspaceTab;
  state: BrowserWorkspaceState;
  ask: WorkspaceRequests;
}

/** What concerns the page that is shown: its bookmark, a text in it, its size. */
export function PageTools({ api, tab, state, ask }: PageToolsProps) {
  const { t } = useI18n();
  const { url, title } = tab;
  // Compared as a whole: the same page with another fragment counts as not bookmarked.
  const bookmarked = state.bookmarks.some((bookmark) => bookmark.url === url);
  return (
    <div className="flex flex-wrap items-center gap-1 p-1.5">
      <ToolButton
        icon="star"
        label={t(bookmarked ? 'browserWorkspace.removeBookmark' : 'browserWorkspace.addBookmark')}
        aria-pressed={bookmarked}
        data-testid="browser-bookmark"
        disabled={url === 'about:blank'}
        onClick={() => void ask(api.setBookmark({ url, title, bookmarked: !bookmarked }))}
      />
      <FindField {...{ api, tab, ask }} />
      <Zoom {...{ api, tab, ask }} />
    </div>
  );
}

type ToolProps = Omit<PageToolsProps, 'state'>;

function FindField({ api, tab: { tabId, documentGeneration }, ask }: ToolProps) {
  const { t } = useI18n();
  const [text, setText] = useState('');
  // The search that is running, or undefined. It is a ref because nothing on screen depends on it.
  const found = useRef<BrowserTabTarget & { text: string }>(undefined);
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => field.current?.focus(), []);

  const stop = () => {
    const last = found.current;
    // Cleared before asking, so a second stop sends nothing. The request uses the remembered
    // document, as the props may already belong to the next one.
    found.current = undefined;
    if (last) void ask(api.stopFind({ tabId: last.tabId, documentGeneration: last.documentGeneration }), 'quietly');
  };
  // An effect event sees the latest api and ask without making them dependencies, which would end
  // the search whenever one of them changed.
  const leaveDocument = useEffectEvent(stop);
  // Only the cleanup matters: it ends the search when the document is replaced and when the field
  // goes away.
  useEffect(() => () => leaveDocument(), [documentGeneration]);

  const find = (forward: boolean) => {
    // Enter in an emptied field ends the search; the two buttons are disabled by then.
    if (!text.trim()) return stop();
    // The same text goes on to the next match, a changed one starts anew: "ab" after "a" gives
    // false, Enter once more gives true.
    const findNext = found.current?.text === text;
    found.current = { tabId, documentGeneration, text };
    return void ask(api.find({ tabId, documentGeneration, text, forward, findNext }));
  };
  const label = t('browserWorkspace.find');
  const isEmpty = !text.trim();
  return (
    <form
      role="search"
      className="flex min-w-48 flex-1 items-center"
      onSubmit={(event) => {
        event.preventDefault();
        find(true);
      }}
    >
      <Input
        ref={field}
        data-testid="browser-find"
        className="h-7!"
        value={text}
        placeholder={label}
        aria-label={label}
        maxLength={BROWSER_WORKSPACE_LIMITS.findLength}
        onChange={(event) => setText(event.currentTarget.value)}
        onKeyDown={(event) => {
          // Plain Enter is left to the form, which searches forward. While an input method is
          // composing, Enter confirms its text and must not search.
          if (event.key !== 'Enter' || !event.shiftKey || event.nativeEvent.isComposing) return;
          // Otherwise the form would be submitted too and search forward right after.
          event.preventDefault();
          find(false);
        }}
      />
      <ToolButton
        icon="chevronUp"
        label={t('browserWorkspace.findPrevious')}
        disabled={isEmpty}
        onClick={() => find(false)}
      />
      <ToolButton
        icon="chevronDown"
        label={t('browserWorkspace.findNext')}
        disabled={isEmpty}
        onClick={() => find(true)}
      />
    </form>
  );
}

/**
 * Must stay in ascending order, as the neighbours of the present factor are found by the first and
 * the last match.
 */
const ZOOM_STEPS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3];

function Zoom({ api, tab: { tabId, documentGeneration, zoomFactor }, ask }: ToolProps) {
  const { t } = useI18n();
  // The margin keeps a factor that is off by a rounding error from counting as its own neighbour.
  // At 1.25 the neighbours are 1.1 and 1.5, at 1.2 they are 1.1 and 1.25; at 0.5 there is no
  // smaller one and the button is disabled.
  const smaller = ZOOM_STEPS.findLast((step) => step < zoomFactor - 0.001);
  const larger = ZOOM_STEPS.find((step) => step > zoomFactor + 0.001);
  const zoom = (factor: number | undefined) =>
    factor !== undefined && void ask(api.zoom({ tabId, documentGeneration, factor }));
  return (
    <div role="group" aria-label={t('browserWorkspace.zoom')} className="flex items-center">
      <ToolButton
        icon="minus"
        label={t('browserWorkspace.zoomOut')}
        disabled={!smaller}
        onClick={() => zoom(smaller)}
      />
      <Button
        variant="ghost"
        className="h-7! w-12! px-0! tabular-nums"
        data-testid="browser-zoom"
        title={t('browserWorkspace.zoomReset')}
        aria-label={t('browserWorkspace.zoomReset')}
        onClick={() => zoom(1)}
      >
        {Math.round(zoomFactor * 100)}%
      </Button>
      <ToolButton icon="add" label={t('browserWorkspace.zoomIn')} disabled={!larger} onClick={() => zoom(larger)} />
    </div>
  );
}

/**
 * A pressed button also fills its icon, so that a set bookmark can be told from one that is not.
 */
function ToolButton({ icon, label, ...rest }: { icon: IconName; label: string } & ButtonProps) {
  return (
    <Button
      variant="ghost"
      className="size-7! px-0! text-muted-foreground hover:text-foreground aria-pressed:text-foreground"
      aria-label={label}
      title={label}
      {...rest}
    >
      <Icon name={icon} className={rest['aria-pressed'] ? 'fill-current' : undefined} />
    </Button>
  );
}
