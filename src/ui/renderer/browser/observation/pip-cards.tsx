/*
 * Decides which agent tabs get a floating card and stacks the cards at the lower right of the free
 * region. The default component keeps the events of open tabs where an agent is active and which
 * the user has not hidden. An inner component then drops tabs already on screen, sorts the rest by
 * time and fits in what the height allows. The surroundings are measured by polling, because the
 * space and the visible tabs can change without an event.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { isElementVisible } from '../tabs/element-visibility.ts';
import type { BrowserTabRegistry } from '../tabs/browser-tab-registry.ts';
import { useBrowserControl } from '../workspace/browser-workspace-store.ts';
import type { BrowserActionEvent, BrowserEvent } from './browser-observation-history.ts';
import { AgentBrowserPipCard, hideKeyOf } from './pip-card.tsx';
import { type PlacementRegion, pipPlacementRegion } from './pip-placement.ts';

const EDGE_PX = 12;
const GAP_PX = 8;
const WIDTH_PX = 280;
const CHIP_PX = 34;
const STRIP_PX = 28;
const LOOK_MS = 250;

/** Cards for the tabs in which agents work out of the user's sight. */
export default function AgentBrowserPipCards() {
  const observations = useWindowService('browserObservations');
  const events = useSyncExternalStore(observations.subscribe, observations.all);
  const { state } = useBrowserControl();
  // Held here and not in Cards, which unmounts when nothing is shown and would forget what was
  // hidden.
  const [hidden, setHidden] = useState<ReadonlySet<string>>(new Set());
  const atWork = new Set(
    state.tabs.flatMap(({ mode, rendererTabId }) => (mode === 'agent-active' ? rendererTabId : [])),
  );
  const shown = events.filter(isOpenTab).filter((event) => {
    const { rendererTabId } = event.after;
    return atWork.has(rendererTabId) && !hidden.has(hideKeyOf(event));
  });
  // Leaving Cards unmounted also means that its polling timer does not run.
  if (shown.length === 0) return null;
  return <Cards events={shown} onHide={(key) => setHidden(new Set([...hidden, key]))} />;
}

/**
 * Narrows the event to an action, which hideKeyOf needs, and its null check is what the later
 * non-null marks on rendererTabId rest on. A tab whose latest action is its closing gets no card.
 */
const isOpenTab = (event: BrowserEvent): event is BrowserActionEvent =>
  event.kind === 'action' && event.after.rendererTabId !== null && event.after.action !== 'tab-close';

function Cards({ events, onHide }: { events: readonly BrowserActionEvent[]; onHide: (hideKey: string) => void }) {
  const { t } = useI18n();
  const registry = useWindowService('browserTabs')!;
  const { open } = useWindowService('surfaceCommands');
  const sessionsList = useWindowService('sessionsList');
  const { sessions } = useSyncExternalStore(sessionsList.subscribe, sessionsList.getSnapshot);
  const { region, seen } = useSurroundings(registry);
  // Newest first, so unseen[0] is the one that may get the picture. toSorted leaves the events as
  // they are.
  const unseen = events.filter(({ after }) => !seen.includes(after.rendererTabId!)).toSorted((a, b) => b.ts - a.ts);
  const bounds = {
    left: region.left + EDGE_PX,
    top: region.top + EDGE_PX,
    width: region.width - 2 * EDGE_PX,
    height: region.height - 2 * EDGE_PX,
  };
  const width = Math.min(WIDTH_PX, bounds.width);
  // Title line, 16:9 picture and strip: at the full width this is 34 + 157.5 + 28 = 219.5, rounded
  // to 220.
  const previewHeight = Math.round(CHIP_PX + (width * 9) / 16 + STRIP_PX);
  // Nothing is drawn when less than half the normal width or less than one line's height is free.
  // An empty region gives a width of -24 and ends here too.
  if (unseen.length === 0 || width < WIDTH_PX / 2 || bounds.height < CHIP_PX) return null;

  // The newest gets a picture, the others a line each, as many as there is room for.
  const firstIsFull = bounds.height >= previewHeight;
  const left = bounds.height - (firstIsFull ? previewHeight : CHIP_PX);
  // Counts the first card plus the lines that fit above it, each 34 high with a gap of 8. A height
  // of 300 leaves 80 beside a full card of 220, and 80 / 42 gives one more, so two cards. Four is
  // the limit however high the region is.
  const count = Math.min(unseen.length, 1 + Math.floor(left / (CHIP_PX + GAP_PX)), 4);
  // The newest tab that got no card. The button counts all the remaining ones but opens this one.
  const [firstMore] = unseen.slice(count);
  // A session other than the host session is looked up for its title. It stays undefined when the
  // list does not contain it.
  const childOf = ({ sessionId, target }: BrowserActionEvent) =>
    sessionId === target.hostSessionId ? undefined : sessions.find(({ id }) => id === sessionId);
  // The cards are drawn from older to newer, so the newest stands lowest, and the button for the
  // rest lies above them.
  return (
    <div
      className="pointer-events-none fixed z-50 flex flex-col items-end justify-end"
      style={{ ...bounds, gap: GAP_PX }}
    >
      {firstMore && (
        <Button
          size="sm"
          variant="outline"
          className="pointer-events-auto"
          onClick={() => open(firstMore.after.rendererTabId!)}
        >
          {t('agentBrowser.openHiddenPreviews', { count: unseen.length - count })}
        </Button>
      )}
      {unseen
        .slice(0, count)
        .toReversed()
        .map((event) => (
          <AgentBrowserPipCard
            key={event.after.rendererTabId}
            tabId={event.after.rendererTabId!}
            event={event}
            child={childOf(event)}
            mode={event === unseen[0] && firstIsFull ? 'full' : 'chip'}
            measurements={{ bounds, width, chipHeight: CHIP_PX, previewHeight }}
            onOpen={open}
            onHide={(_tabId, hideKey) => onHide(hideKey)}
          />
        ))}
    </div>
  );
}

interface Surroundings {
  region: PlacementRegion;
  /** Tabs whose page is on screen anyway. */
  seen: readonly string[];
}

function useSurroundings(registry: BrowserTabRegistry): Surroundings {
  // Kept as text because setting an equal string does not render again, while a fresh object would
  // do so at every look. The first measurement happens during the first render, so the cards do
  // not wait for the timer.
  const [text, setText] = useState(() => JSON.stringify(lookAround(registry)));
  useEffect(() => {
    // Panes, panels and composers change their size for many reasons, and not all of them tell.
    const look = () => setText(JSON.stringify(lookAround(registry)));
    const timer = setInterval(look, LOOK_MS);
    window.addEventListener('resize', look);
    return () => {
      clearInterval(timer);
      window.removeEventListener('resize', look);
    };
  }, [registry]);
  return JSON.parse(text) as Surroundings;
}

function lookAround(registry: BrowserTabRegistry): Surroundings {
  // A tab without a slot has no place where its page could be drawn, so it counts as unseen.
  const isSeen = (tabId: string) => {
    const slot = registry.slot(tabId);
    return slot !== undefined && isElementVisible(slot);
  };
  const seen = registry.getSurfaces().map(({ tabId }) => tabId);
  return { region: pipPlacementRegion(), seen: seen.filter(isSeen) };
}
