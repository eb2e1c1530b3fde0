/*
 * Draws the sheet around a pane's view: a header that doubles as the drag handle, the body, and a
 * preview of where a drop would land. It has to stand inside a `PaneContext`, since `usePane`
 * throws without one. The drop zone keeps the current target while a drag is over the pane, and
 * passes the dropped item with its target to `usePaneDrops`.
 */
import { type DragEvent, type ReactNode, useState } from 'react';
import { cn } from '../../kit/class-names.ts';
import { Icon, type IconName } from '../../kit/icon.tsx';
import { HiddenPanes } from './hidden-panes.tsx';
import { usePane } from './pane-context.ts';
import { PaneControls } from './pane-controls.tsx';
import { dragPane, dropPreviewBox, dropTargetAt, isPaneDrag, readPaneDrop } from './pane-drag.ts';
import { boxStyle } from './pane-gutters.tsx';
import { usePaneLayout } from './pane-layout.ts';
import { usePaneTitle } from './pane-titles.ts';
import type { PaneTarget } from './pane-tree.ts';
import { usePaneDrops } from './use-pane-drops.ts';

export interface PaneFrameProps {
  title: string;
  icon?: IconName;
  /** Stands before the title: whether an agent works here. */
  status?: ReactNode;
  titleAccessory?: ReactNode;
  /**
   * Shrinks at twice the rate of the title when room is short; the tooltip keeps the full text.
   */
  description?: string | undefined;
  meta?: ReactNode;
  /** Why the user should look here. */
  attention?: string | undefined;
  /** Buttons of the view, before those of every pane. */
  actions?: ReactNode;
  /**
   * Stands after the pane's buttons and, unlike them, does not fade out while the pane is not
   * focused.
   */
  trailing?: ReactNode;
  /** Stands beside the body. */
  aside?: ReactNode;
  children?: ReactNode;
}

// One sheet of the canvas: a header to name, split, move and close it, and whatever it shows below.
export function PaneFrame(props: PaneFrameProps) {
  const { title, icon, status, titleAccessory, description, meta, attention, actions, trailing, aside, children } =
    props;
  const { paneId, focused } = usePane();
  const { panes } = usePaneLayout();
  // Hidden panes do not count. With a single visible pane the header cannot be dragged and the
  // focused pane gets no stronger border.
  const several = panes.filter(({ hidden }) => !hidden).length > 1;
  const drop = useDropZone(paneId);
  usePaneTitle(paneId, title);
  return (
    <section
      aria-label={title}
      data-testid="pane-frame"
      data-focused={focused}
      {...drop.handlers}
      className={cn(
        'group/pane relative flex size-full min-w-0 flex-col overflow-hidden rounded-card border bg-background',
        several && focused ? 'border-border-strong' : 'border-border-subtle',
      )}
    >
      <header
        draggable={several}
        onDragStart={(event) => dragPane(event.dataTransfer, paneId)}
        className="flex h-9 shrink-0 items-center gap-2 pr-1.5 pl-3"
      >
        {status}
        {icon && <Icon name={icon} className="text-muted-foreground" />}
        <h2 className="min-w-0 shrink truncate text-ui font-medium" title={title}>
          {title}
        </h2>
        {titleAccessory}
        {description && (
          <span className="min-w-0 shrink-[2] truncate text-meta text-muted-foreground" title={description}>
            {description}
          </span>
        )}
        {meta}
        {attention && (
          <span className="flex min-w-0 items-center gap-1 text-meta">
            <Icon name="alert" className="text-warning" />
            <span className="truncate">{attention}</span>
          </span>
        )}
        <span className="flex-1" />
        <HiddenPanes />
        <span
          className={cn(
            'flex shrink-0 items-center transition-opacity',
            !focused && 'opacity-0 group-focus-within/pane:opacity-100 group-hover/pane:opacity-100',
          )}
        >
          {actions}
          <PaneControls paneId={paneId} />
        </span>
        {trailing}
      </header>
      <div className="flex min-h-0 flex-1">
        <div data-pip-region="" className="relative min-w-0 flex-1">
          {children}
        </div>
        {aside}
      </div>
      {drop.target && (
        <div
          data-testid="pane-drop-preview"
          data-target={drop.target}
          className="pointer-events-none absolute z-30 p-1"
          style={boxStyle(dropPreviewBox(drop.target))}
        >
          <div className="size-full rounded-card border border-border-strong bg-accent/60" />
        </div>
      )}
    </section>
  );
}

/**
 * The target is undefined while no pane drag is over the section, and that is what takes the
 * preview away.
 */
function useDropZone(paneId: string) {
  const [target, setTarget] = useState<PaneTarget>();
  const { fits, take } = usePaneDrops(paneId);
  // Measured at each event, because the pane can change its place or size. `currentTarget` is the
  // section and not the child under the pointer, so the distances are those to the pane's own
  // edges.
  const targetOf = (event: DragEvent) => dropTargetAt(event, event.currentTarget.getBoundingClientRect(), fits);
  const handlers = {
    onDragOver(event: DragEvent) {
      // Other drags, such as files or text, are left to whatever else handles them.
      if (!isPaneDrag(event.dataTransfer)) return;
      // The browser allows a drop only where this event is cancelled.
      event.preventDefault();
      event.dataTransfer.dropEffect = 'move';
      // The event repeats while the pointer rests; an equal target lets React skip the render.
      setTarget(targetOf(event));
    },
    onDragLeave(event: DragEvent) {
      // This event also bubbles up from children when the pointer moves between them. The target
      // is cleared only if the element entered lies outside the section, or is null, as when the
      // pointer leaves the window.
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setTarget(undefined);
    },
    onDrop(event: DragEvent) {
      // No `dragleave` follows a drop, so the preview is removed here, before the return for data
      // that cannot be read.
      setTarget(undefined);
      const dropped = readPaneDrop(event.dataTransfer);
      if (!dropped) return;
      event.preventDefault();
      // Worked out from the drop event itself, since the target in state comes from an earlier
      // one.
      take(dropped, targetOf(event));
    },
  };
  return { target, handlers };
}
