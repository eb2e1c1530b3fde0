/*
 * Shows the current preview frame of an agent's tab, or the given children while there is none.
 * The latest observation event yields a target, and that target keys both the subscription to the
 * preview stream and the requests sent to it. A visibility check on the wrapping element decides
 * when those requests start and stop. Without a target the wrapping element is not rendered, so
 * there is nothing to measure and nothing is requested.
 */
import { type ReactNode, type RefObject, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { isElementVisible } from '../tabs/element-visibility.ts';
import type { BrowserEvent } from './browser-observation-history.ts';
import type { ObservationPreviewTarget } from './observation-preview-stream.ts';
import { useLatestBrowserObservation } from './observation-strip.tsx';

export interface AgentBrowserObservationPreviewProps {
  tabId: string;
  sessionId?: string;
  /** What is shown without a picture. */
  children: ReactNode;
  /**
   * Pass a function that keeps its identity between renders, because a new one tears down the
   * timer and observers and reports the box as invisible for a moment.
   */
  probe?: (element: Element) => boolean;
  active?: boolean;
  /** The page goes on painting although its tab is not shown. */
  observeHidden?: boolean;
  /**
   * Fills the box and crops from the top left corner, instead of fitting the whole picture in.
   */
  thumbnail?: boolean;
}

const PROBE_MS = 250;

/** A live picture of the page that an agent works in, while somebody can see it. */
export function AgentBrowserObservationPreview(props: AgentBrowserObservationPreviewProps) {
  const { tabId, sessionId, children, probe = isElementVisible, active = true } = props;
  const { observeHidden = false, thumbnail = false } = props;
  const { t } = useI18n();
  const registry = useWindowService('browserTabs')!;
  const stream = useWindowService('browserPreviews');
  const event = useLatestBrowserObservation(tabId, sessionId);
  const target = usePreviewTarget(event, tabId);
  const state = useSyncExternalStore(stream.subscribe, () => stream.get(target));
  const box = useRef<HTMLDivElement>(null);
  const isVisible = useVisibility(box, probe, active && target !== undefined);

  const seq = event?.seq;
  // The sequence number is a dependency although the body does not read it: a new event for the
  // same target asks the stream to start once more.
  useEffect(() => {
    if (isVisible && target) void stream.start(target);
  }, [stream, isVisible, target, seq]);
  // Kept apart from the start above and without the sequence number, so that a new event does not
  // stop a running stream. The cleanup runs when visibility, target or stream changes, and on
  // unmount.
  useEffect(() => (isVisible && target ? () => stream.stop(target) : undefined), [stream, isVisible, target]);
  const keepsPainting = observeHidden && isVisible && state?.status === 'live';
  useEffect(() => (keepsPainting ? registry.observeHidden(tabId) : undefined), [registry, keepsPainting, tabId]);

  if (!target) return children;
  const frame = state?.frame;
  // A frame outranks the status: with one, the updating flag alone picks the word, and without one
  // the status is used, or idle when the stream has no state for the target.
  const shown = frame ? (state.updating ? 'updating' : 'live') : (state?.status ?? 'idle');
  // Runs after a load and after a failure alike, so the stream also hears about a frame that could
  // not be decoded.
  const painted = () => frame && stream.rendered(target, frame.frame);
  return (
    <div
      ref={box}
      data-testid="browser-observation-preview"
      data-preview-state={shown}
      className="relative size-full overflow-hidden"
    >
      {frame ? (
        <img
          src={frame.src}
          alt={t('agentBrowser.observationPreview')}
          draggable={false}
          onLoad={painted}
          onError={painted}
          className={cn('pointer-events-none size-full', thumbnail ? 'object-cover object-left-top' : 'object-contain')}
        />
      ) : (
        children
      )}
      {frame && (state.updating || observeHidden) && (
        <span
          data-testid={state.updating ? 'browser-observation-preview-updating' : undefined}
          className="absolute top-1 right-1 rounded-code border border-border bg-popover px-1 text-tiny"
        >
          {t(state.updating ? 'agentBrowser.observationPreviewUpdating' : 'agentBrowser.live')}
        </span>
      )}
    </div>
  );
}

/**
 * Gives a target for an action event of this very tab, and none after the tab was closed or when
 * the handle is empty. The memo keeps one object for as long as the three values stay equal. The
 * effects above compare the target by identity, so a new object for each event would stop and
 * restart the stream.
 */
function usePreviewTarget(event: BrowserEvent | undefined, tabId: string): ObservationPreviewTarget | undefined {
  const action = event?.kind === 'action' && event.after.rendererTabId === tabId ? event.after : undefined;
  const handle = action && action.action !== 'tab-close' ? action.tabId : undefined;
  const targetId = event?.target.id;
  const sessionId = event?.sessionId;
  return useMemo(
    () => (handle && targetId && sessionId ? { targetId, sessionId, tabId: handle } : undefined),
    [handle, targetId, sessionId],
  );
}

function useVisibility(
  box: RefObject<HTMLElement | null>,
  probe: (element: Element) => boolean,
  isAsked: boolean,
): boolean {
  const [isVisible, setVisible] = useState(false);
  useEffect(() => {
    const element = box.current;
    if (!isAsked || !element) return undefined;
    const test = () => setVisible(probe(element));
    const life = new AbortController();
    // Catches changes that neither the observer nor the two listeners report, such as another
    // element covering the box.
    const timer = setInterval(test, PROBE_MS);
    const observer = new IntersectionObserver(test);
    observer.observe(element);
    document.addEventListener('visibilitychange', test, { signal: life.signal });
    window.addEventListener('resize', test, { signal: life.signal });
    test();
    return () => {
      clearInterval(timer);
      observer.disconnect();
      life.abort();
      setVisible(false);
    };
  }, [box, probe, isAsked]);
  // In the render where isAsked turns false the state may still be true, since the cleanup runs
  // afterwards. The conjunction makes the answer false at once.
  return isAsked && isVisible;
}
