/*
 * Draws the sidebar in one of three ways: beside the panes with a resize handle, as a panel over
 * them, or folded to a narrow rail. The window's width and the sidebar's own width choose between
 * beside and over, and the open flags of the sidebar store decide whether it shows in full. Each
 * form renders the same contributed sections, whose callbacks write back to that store.
 */
import { useRef } from 'react';
import { SIDEBAR_WIDTH } from '../../../shared/settings/panel-sizes.ts';
import { COLLAPSED_RAIL_EDGE, PANE_MIN_WIDTH, sidebarPushThreshold } from '../../../shared/shell-geometry.ts';
import { usePresence } from '../hooks/use-presence.ts';
import { aboveWebSurfaces } from '../hooks/web-surface-guard.ts';
import { useI18n } from '../i18n-provider.tsx';
import { cn } from '../kit/class-names.ts';
import { ResizeHandle } from '../kit/resize-handle.tsx';
import { useSidebar } from './sidebar-state.ts';
import { useSlots } from './slot-lists.ts';
import { SlotViews } from './slot-views.tsx';
import { useWindowNarrowerThan } from './use-window-width.ts';
import { useWindowService } from './window-services.ts';

export type SidebarForm = 'beside' | 'over';

/** Where an open sidebar lies, and whether the window has room for its rail. */
export function useSidebarForm(): { form: SidebarForm; hasRail: boolean } {
  const { width } = useSidebar();
  // The threshold is worked out from the sidebar's current width, so committing a new width can
  // change the form even when the window keeps its size.
  const over = useWindowNarrowerThan(sidebarPushThreshold(width));
  const noRail = useWindowNarrowerThan(PANE_MIN_WIDTH + COLLAPSED_RAIL_EDGE);
  return { form: over ? 'over' : 'beside', hasRail: !noRail };
}

export function SidebarFrame() {
  const { form, hasRail } = useSidebarForm();
  const { open } = useSidebar();
  // With no sections contributed, not even an empty rail is drawn. The return stands after the
  // last hook of this component, so the hook order stays the same in each render.
  if (useSlots('sidebarSections').length === 0) return null;
  // `open` counts only beside the panes. In a narrow window a sidebar saved as open still shows as
  // its rail until `openOver` is set.
  if (form === 'beside' && open) return <BesideSidebar />;
  return (
    <>
      {hasRail && (
        <div className="flex shrink-0 flex-col" style={{ width: COLLAPSED_RAIL_EDGE }}>
          <Sections collapsed over={form === 'over'} />
        </div>
      )}
      {form === 'over' && <OverSidebar />}
    </>
  );
}

function Sections({ collapsed = false, over }: { collapsed?: boolean; over: boolean }) {
  const sidebar = useWindowService('sidebar');
  const sections = useSlots('sidebarSections');
  // `over` is passed on so that the toggle flips the flag of the form now on screen. `closeOver`
  // does nothing while `openOver` is false, so every form can hand it out as `onDone`.
  const props = { collapsed, overlay: over, onToggle: () => sidebar.toggle(over), onDone: sidebar.closeOver };
  return <SlotViews slots={sections} props={props} />;
}

function BesideSidebar() {
  const { t } = useI18n();
  const sidebar = useWindowService('sidebar');
  const { width } = useSidebar();
  // The handle is given the element itself as well as the width. The store learns of a new width
  // only through `onWidthCommit`, which also saves it.
  const element = useRef<HTMLDivElement>(null);
  return (
    <div ref={element} data-testid="sidebar-frame" className="relative flex shrink-0 flex-col" style={{ width }}>
      <Sections over={false} />
      <ResizeHandle
        ariaLabel={t('pane.resizeSidebar')}
        data-testid="sidebar-resize"
        edge="end"
        width={width}
        min={SIDEBAR_WIDTH.min}
        max={SIDEBAR_WIDTH.max}
        resetWidth={SIDEBAR_WIDTH.initial}
        applyElementRef={element}
        onWidthCommit={sidebar.setWidth}
      />
    </div>
  );
}

function OverSidebar() {
  const sidebar = useWindowService('sidebar');
  const { openOver, width } = useSidebar();
  // Present but not expanded is a state of its own: the panel is in the tree, yet transparent and
  // shifted out to the left, which gives the transitions a place to start from or end at.
  const { present, expanded } = usePresence(openOver);
  if (!present) return null;
  // Only a press on the backdrop itself closes the panel. Presses inside the panel bubble up with
  // another target and are ignored. The extra 16 pixels of width make up for the `p-2` padding, so
  // a stored 240 gives a panel of 256.
  return (
    <div
      ref={aboveWebSurfaces}
      onPointerDown={(event) => event.target === event.currentTarget && sidebar.closeOver()}
      className={cn(
        'absolute inset-0 z-30 transition-opacity duration-(--motion-layout)',
        expanded ? 'bg-overlay/30' : 'opacity-0',
      )}
    >
      <div
        data-testid="sidebar-frame"
        className={cn(
          'flex h-full max-w-[calc(100%-2rem)] flex-col border-r border-border-strong bg-background p-2 shadow-card',
          'transition-transform duration-(--motion-layout) ease-out',
          !expanded && '-translate-x-full',
        )}
        style={{ width: width + 16 }}
      >
        <Sections over />
      </div>
    </div>
  );
}
