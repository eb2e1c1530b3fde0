/*
 * Draws one floating card for an agent's tab, with picture and strip or as a single line, and lets
 * the user drag, open or hide it. The parent supplies mode and measurements, and a hook turns
 * pointer events on the card's button into a place clamped to the bounds. Dragging and opening
 * share that button, so the click handler asks the hook whether the last gesture moved the card.
 * The web surface guard is told of each gesture and of each new place.
 */
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react';
import { aboveWebSurfaces, webSurfaceGuard } from '../../hooks/web-surface-guard.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { FaviconImage } from '../web-panel/favicon-image.tsx';
import { usePage } from '../web-panel/page-navigation.ts';
import type { BrowserActionEvent } from './browser-observation-history.ts';
import { AgentBrowserObservationPreview } from './observation-preview.tsx';
import { BrowserObservationStrip } from './observation-strip.tsx';
import { clampInto, type PlacementRegion } from './pip-placement.ts';

/**
 * In pixels. The bounds are in viewport coordinates, because a dragged card gets a fixed position
 * inside them.
 */
export interface PipMeasurements {
  bounds: PlacementRegion;
  width: number;
  chipHeight: number;
  previewHeight: number;
}

export interface AgentBrowserPipCardProps {
  tabId: string;
  event: BrowserActionEvent;
  /** The sub-agent that acts there. */
  child?: { title: string } | undefined;
  onOpen: (tabId: string) => void;
  /**
   * The key joins the target id and the agent's tab handle, so later events with the same pair
   * stay hidden and a change in either shows the card again.
   */
  onHide: (tabId: string, hideKey: string) => void;
  mode: 'full' | 'chip' | 'hidden';
  measurements: PipMeasurements;
}

/** A hidden card comes back when the agent begins anew. */
export const hideKeyOf = ({ target, after }: BrowserActionEvent): string => `${target.id} ${after.tabId}`;

/**
 * A shorter movement still counts as a click: 3 by 2 pixels is about 3.6 and opens the tab, 3 by 3
 * is about 4.2 and drags.
 */
const DRAG_PX = 4;

interface Place {
  left: number;
  top: number;
}

/** Floats over the window while an agent works in a tab that the user does not see. */
export function AgentBrowserPipCard(props: AgentBrowserPipCardProps) {
  const { tabId, event, child, onOpen, onHide, mode, measurements } = props;
  const { t } = useI18n();
  const { faviconDataUrl } = usePage(tabId);
  const { bounds, width, chipHeight, previewHeight } = measurements;
  // The outer element keeps this size after the card has become fixed, so the other cards in the
  // column do not move up or down.
  const size = { width, height: mode === 'chip' ? chipHeight : previewHeight };
  const { place, wasDragged, handlers } = useDragging(mode !== 'hidden', bounds, size);
  // Stands after the hooks, which have to run in the same order in each render. The hook above has
  // learned from its first argument that the card is hidden.
  if (mode === 'hidden') return null;

  const title = event.after.title || event.after.url;
  const hide = () => onHide(tabId, hideKeyOf(event));
  const hideLabel = t('agentBrowser.hidePreview', { title });
  const pressKey = (pressed: KeyboardEvent) => {
    if (pressed.key !== 'Delete') return;
    pressed.preventDefault();
    hide();
  };
  return (
    <div style={size} className="flex max-w-full items-end">
      <div
        ref={aboveWebSurfaces}
        data-testid="agent-browser-pip-card"
        data-tab-id={tabId}
        data-compact={mode === 'chip'}
        style={{ width, ...(mode === 'chip' && { height: chipHeight }), ...(place && { position: 'fixed', ...place }) }}
        className="pointer-events-auto relative max-w-full overflow-hidden rounded-card border border-border-strong bg-popover shadow-card"
      >
        <button
          type="button"
          aria-label={t('agentBrowser.openPreview', { title })}
          onKeyDown={pressKey}
          onClick={({ detail }) => {
            // A detail of 0 marks a click made without a pointer, as from the keyboard. It opens
            // the tab even when the last pointer gesture was a drag and its flag is still set.
            if (detail === 0 || !wasDragged()) onOpen(tabId);
          }}
          {...handlers}
          className="focus-inside flex size-full touch-none flex-col text-left"
        >
          <span className="flex h-8 w-full shrink-0 items-center gap-2 pr-8 pl-2">
            <FaviconImage source={faviconDataUrl} />
            <span className="truncate text-ui">{child?.title ? `${child.title} · ${title}` : title}</span>
          </span>
          {mode === 'full' && (
            <>
              <span data-testid="agent-browser-pip-picture" className="relative block aspect-video w-full bg-muted">
                <span className="absolute inset-0">
                  <AgentBrowserObservationPreview tabId={tabId} sessionId={event.sessionId} observeHidden thumbnail>
                    <span className="flex size-full items-center justify-center text-meta text-muted-foreground">
                      {t('agentBrowser.observationPreviewUpdating')}
                    </span>
                  </AgentBrowserObservationPreview>
                </span>
              </span>
              <BrowserObservationStrip tabId={tabId} sessionId={event.sessionId} />
            </>
          )}
        </button>
        <Button
          variant="ghost"
          size="icon-xs"
          className="absolute! top-1 right-1 text-muted-foreground hover:text-foreground"
          aria-label={hideLabel}
          title={hideLabel}
          onClick={hide}
        >
          <Icon name="close" />
        </Button>
      </div>
    </div>
  );
}

/**
 * One gesture in progress. The pointer's start and the card's corner at that moment stay fixed, so
 * each move is computed from the beginning and errors do not add up.
 */
interface Drag {
  pointerId: number;
  from: { x: number; y: number };
  corner: Place;
  moved: boolean;
  end: () => void;
}

/** Where the user has put the card; nothing while it stands where cards stand. */
function useDragging(isShown: boolean, bounds: PlacementRegion, size: { width: number; height: number }) {
  // Holds the place before clamping. A card pushed inward by a smaller region goes back to its
  // wished place when the region grows again.
  const [wished, setWished] = useState<Place>();
  const drag = useRef<Drag>(undefined);
  // Outlives the drag record, which is already cleared on release, because the click that follows
  // still has to ask.
  const moved = useRef(false);
  const place = wished && clampInto(bounds, size, wished);
  // Ends an open gesture when the card is hidden or unmounted, when no pointer event may arrive to
  // do so. The same end function can be called twice here, so it has to bear that.
  useEffect(() => {
    if (isShown) return () => drag.current?.end();
    drag.current?.end();
    return undefined;
  }, [isShown]);
  const left = place?.left;
  const top = place?.top;
  // Depends on the two numbers, since clampInto returns a new object in each render.
  useEffect(() => webSurfaceGuard.remeasure(), [left, top]);

  // Release and lost capture both come here. The second call finds no record and does nothing.
  const end = () => {
    drag.current?.end();
    drag.current = undefined;
  };
  const handlers = {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (event.button !== 0 || !event.isPrimary) return;
      end();
      moved.current = false;
      // Capture keeps the moves coming to the button when the pointer runs ahead of the card.
      event.currentTarget.setPointerCapture(event.pointerId);
      // The button's parent is the element that gets the fixed position, so its corner is the one
      // to move.
      const { left: x, top: y } = event.currentTarget.parentElement!.getBoundingClientRect();
      drag.current = {
        pointerId: event.pointerId,
        from: { x: event.clientX, y: event.clientY },
        corner: { left: x, top: y },
        moved: false,
        end: webSurfaceGuard.beginPointerGesture(),
      };
    },
    onPointerMove({ pointerId, clientX, clientY }: PointerEvent) {
      const current = drag.current;
      if (current?.pointerId !== pointerId) return;
      const { from, corner } = current;
      const [dx, dy] = [clientX - from.x, clientY - from.y];
      // Once past the threshold it remains a drag, even if the pointer returns to where it began.
      current.moved ||= Math.hypot(dx, dy) >= DRAG_PX;
      moved.current = current.moved;
      if (current.moved) setWished({ left: corner.left + dx, top: corner.top + dy });
    },
    onPointerUp: end,
    onLostPointerCapture: end,
    onPointerCancel() {
      end();
      moved.current = false;
    },
  };
  return { place, wasDragged: () => moved.current, handlers };
}
