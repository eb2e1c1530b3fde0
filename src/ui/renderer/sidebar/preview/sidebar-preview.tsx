/*
 * Provides one preview controller to the sidebar and draws its current preview as a tooltip beside
 * the row. Rows reach the controller through the context; the tooltip follows its snapshot and is
 * measured and placed before the browser paints. Window-wide listeners hide the preview as soon as
 * the user scrolls, presses or resizes, since its place is worked out only when the row or the
 * data changes. The tooltip is rendered into the body and positioned against the window.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { createPortal } from 'react-dom';
import { aboveWebSurfaces } from '../../hooks/web-surface-guard.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { floatingLook } from '../../kit/popover.tsx';
import { Spinner } from '../../kit/spinner.tsx';
import { formatRelativeTime } from '../../relative-time.ts';
import { PreviewContext, PreviewController, type PreviewData, type ShownPreview } from './preview-controller.ts';
import { previewElementId } from './use-preview.ts';

const WIDTH_PX = 300;
const DISTANCE_PX = 10;
const EDGE_PX = 8;

/**
 * A row may lie inside a marked ancestor; the tooltip then stands clear of that whole element
 * instead of the row alone.
 */
const boundaryOf = (row: HTMLElement): HTMLElement => row.closest('[data-sidebar-preview-boundary]') ?? row;

export function SidebarPreview({ children }: { children: ReactNode }) {
  // The initializer runs once per mount, so the controller keeps its identity across renders and
  // its subscribers stay attached.
  const [previews] = useState(() => new PreviewController());
  useEffect(() => dismissOnMoves(previews), [previews]);
  return (
    <PreviewContext value={previews}>
      {children}
      <Shown previews={previews} />
    </PreviewContext>
  );
}

/**
 * Returns the cleanup for the effect: it removes the listeners and also cancels a preview that is
 * still waiting for its timer.
 */
function dismissOnMoves(previews: PreviewController): () => void {
  // One signal takes all the listeners off again.
  const lifetime = new AbortController();
  const hide = () => previews.hide();
  // Scroll events of inner elements do not bubble, so the window hears them only in the capture
  // phase. Passive, because nothing here prevents the default.
  const on = (name: string, listener: (event: Event) => void) =>
    window.addEventListener(name, listener, { capture: true, passive: true, signal: lifetime.signal });
  for (const name of ['wheel', 'pointerdown', 'resize']) on(name, hide);
  on('keydown', (event) => {
    if ((event as KeyboardEvent).key === 'Escape') hide();
  });
  // Only a scroll that can move the row counts: that of the window or document, or one at or
  // inside the row's boundary. Output scrolling elsewhere leaves the preview open.
  on('scroll', ({ target }) => {
    const shown = previews.getSnapshot();
    const isAround = target === window || target === document;
    if (shown && (isAround || boundaryOf(shown.row).contains(target as Node))) hide();
  });
  return () => {
    lifetime.abort();
    hide();
  };
}

function Shown({ previews }: { previews: PreviewController }) {
  const shown = useSyncExternalStore(previews.subscribe, previews.getSnapshot);
  // A row that has left the document has no position to stand beside. The key gives each row a
  // tooltip of its own, so effects that run on mount run again for the next row.
  return shown?.row.isConnected ? createPortal(<Tooltip key={shown.id} {...shown} />, document.body) : null;
}

function Tooltip({ id, row, data }: ShownPreview) {
  const element = useRef<HTMLDivElement>(null);
  // Runs again with new data because a loaded image or a longer title changes the height, and with
  // it the lowest top that fits.
  useLayoutEffect(() => placeBeside(element.current!, row), [row, data]);
  // What the call returns serves as the cleanup when the tooltip goes.
  useEffect(() => aboveWebSurfaces(element.current), []);
  return (
    <div
      ref={element}
      id={previewElementId(id)}
      role="tooltip"
      data-testid="sidebar-preview"
      data-state="open"
      className={cn(floatingLook, 'pointer-events-none fixed overflow-hidden text-ui')}
      style={{ width: WIDTH_PX, maxWidth: `calc(100vw - ${2 * EDGE_PX}px)` }}
    >
      {data.kind === 'browser' && data.imageDataUrl && (
        <img
          src={data.imageDataUrl}
          alt=""
          className="block h-[150px] w-full border-b border-border-subtle object-cover object-top"
        />
      )}
      <div className="flex flex-col gap-1 p-3">
        {data.kind === 'terminal' && data.command && (
          <code className="truncate text-meta text-muted-foreground">❯ {data.command}</code>
        )}
        <span className="line-clamp-2 font-medium">{data.title}</span>
        <Details data={data} />
      </div>
    </div>
  );
}

/**
 * The left edge follows the boundary, the top follows the row itself. Both are then kept within
 * the window.
 */
function placeBeside(tooltip: HTMLElement, row: HTMLElement): void {
  const { width, height } = tooltip.getBoundingClientRect();
  const left = boundaryOf(row).getBoundingClientRect().right + DISTANCE_PX;
  // In a window 1000 wide, a tooltip of 300 that wants to start at 900 is moved to 692, which
  // leaves 8 at the edge. The outer maximum wins when there is no room at all, so the start stays
  // visible.
  const within = (at: number, size: number, room: number) => Math.max(EDGE_PX, Math.min(at, room - size - EDGE_PX));
  tooltip.style.left = `${within(left, width, window.innerWidth)}px`;
  tooltip.style.top = `${within(row.getBoundingClientRect().top, height, window.innerHeight)}px`;
}

/**
 * The line below the title: the host for a page, the message, time and state for a conversation. A
 * terminal has none, as its command stands above the title.
 */
function Details({ data }: { data: PreviewData }) {
  const { t } = useI18n();
  if (data.kind === 'terminal') return null;
  if (data.kind === 'browser') {
    const host = data.url && hostOf(data.url);
    // Covers a missing address, one that does not parse and one without a host, such as
    // about:blank.
    if (!host) return null;
    return (
      <span className="truncate text-meta text-muted-foreground">
        {host === 'file:' ? t('sidebarPreview.localFile') : host}
      </span>
    );
  }
  return (
    <>
      {data.message && <span className="line-clamp-2 text-muted-foreground">{data.message}</span>}
      <span className="flex items-center gap-3 text-meta text-muted-foreground tabular-nums">
        {formatRelativeTime(data.modifiedAt, t)}
        {data.running && (
          <span className="flex items-center gap-1">
            <Spinner size={12} />
            {t('sidebarPreview.running')}
          </span>
        )}
        {data.waiting && (
          <span data-testid="sidebar-preview-waiting" className="flex items-center gap-1 text-foreground">
            <Icon name="alert" className="size-3! text-warning" />
            {t('pendingAnswerDot.label')}
          </span>
        )}
      </span>
    </>
  );
}

/**
 * Checks first because the URL constructor throws on bad input. A file address usually has an
 * empty host, so its protocol comes back as a mark that the caller turns into a translated label.
 */
function hostOf(url: string): string | undefined {
  if (!URL.canParse(url)) return undefined;
  const { protocol, host } = new URL(url);
  return protocol === 'file:' ? protocol : host;
}
