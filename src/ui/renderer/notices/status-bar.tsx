/*
 * Draws a row of standing status items and, above its right end, the toast it is given as visible.
 * State and callbacks come in as props; the only state kept here is the last set of props that had
 * a toast, so that a toast already gone from the queue can still play its exit animation. Before
 * paint, each new toast is measured and lifted clear of the places where the user types or
 * answers.
 */
import { type AnimationEvent, Fragment, useLayoutEffect, useRef, useState } from 'react';
import { webSurfaceGuard } from '../hooks/web-surface-guard.ts';
import { cn } from '../kit/class-names.ts';
import { TEST_IDS, testIdSelector } from '../kit/test-ids.ts';
import { severityDot } from './severity.ts';
import { StatusToast } from './status-toast.tsx';
import type { Toast } from './toast.ts';
import type { StatusItem } from './toast-queue.ts';

export interface StatusBarProps {
  persistent: readonly StatusItem[];
  visibleToast: Toast | null;
  pendingCount: number;
  onToastClick?: ((toast: Toast) => void) | undefined;
  onToastDismiss: (toast: Toast) => void;
  onToastSuppress?: ((toast: Toast) => void) | undefined;
}

/**
 * Callbacks are kept together with the toast and its count, so an exit is drawn from one
 * consistent set of props.
 */
type WithToast = StatusBarProps & { visibleToast: Toast };
const hasToast = (props: StatusBarProps): props is WithToast => props.visibleToast !== null;

// What the window shows all the time, in a row at its lower edge, and one passing notice above its end.
export function StatusBar(props: StatusBarProps) {
  const { persistent } = props;
  const [last, setLast] = useState<WithToast>();
  const shown = hasToast(props) ? props : undefined;
  const isSame = shown?.visibleToast === last?.visibleToast && shown?.pendingCount === last?.pendingCount;
  // Setting state during render makes React render this component again at once. The comparison
  // above ends that: in the second pass last already equals shown, while an unconditional call
  // would loop.
  if (shown && !isSame) setLast(shown);
  const drawn = shown ?? last; // one that has gone is drawn until its way out has ended
  const leaving = !shown;

  const settle = (event: AnimationEvent) => {
    // Animations of elements inside the toast bubble up to here and must not count as the end of
    // its own entrance or exit.
    if (event.target !== event.currentTarget) return;
    webSurfaceGuard.remeasure();
    // This handler also runs after an entrance, when the toast has to stay. If a new toast arrives
    // during an exit, leaving is false again and nothing is cleared.
    if (leaving) setLast(undefined);
  };

  if (persistent.length === 0 && !drawn) return null;
  return (
    <footer data-testid="status-bar" className="relative shrink-0">
      {persistent.length > 0 && (
        <div role="status" className="flex h-6 items-center gap-2 px-3 pb-1 text-meta text-muted-foreground">
          {persistent.map((item, index) => (
            <Fragment key={item.id}>
              {index > 0 && <span aria-hidden="true">|</span>}
              <Item item={item} />
            </Fragment>
          ))}
        </div>
      )}
      {drawn && <ToastPresence key="toast" drawn={drawn} leaving={leaving} onSettled={settle} />}
    </footer>
  );
}

interface ToastPresenceProps {
  drawn: WithToast;
  leaving: boolean;
  onSettled: (event: AnimationEvent) => void;
}

function ToastPresence({ drawn, leaving, onSettled }: ToastPresenceProps) {
  const { visibleToast: toast, pendingCount, onToastClick, onToastDismiss, onToastSuppress } = drawn;
  const area = useRef<HTMLDivElement>(null);
  // A layout effect runs before paint, so the toast is not seen jumping. It runs again when
  // another toast takes the place; a change of the pending count alone keeps the position.
  useLayoutEffect(() => liftAboveWhatAsks(area.current!), [toast.id]);
  return (
    <div
      ref={area}
      data-testid="status-bar-presence"
      data-leaving={leaving}
      inert={leaving}
      onAnimationEnd={onSettled}
      className={cn(
        'absolute right-4 z-60 flex w-[min(24rem,100vw-2rem)] justify-end',
        leaving ? 'animate-menu-out' : 'animate-menu-in',
      )}
    >
      <StatusToast
        key={toast.id}
        toast={toast}
        pendingCount={pendingCount}
        onDismiss={onToastDismiss}
        onOpen={onToastClick}
        onSuppress={onToastSuppress}
        wrap={toast.severity === 'error' || toast.severity === 'warning'}
      />
    </div>
  );
}

const GAP = 16;
const asking = [TEST_IDS.composer, 'input-action-bar', TEST_IDS.approvalDock, TEST_IDS.questionOverlay]
  .map(testIdSelector)
  .join(', ');

/** A notice must not lie on the button with which the user sends or allows something: each that it would touch lifts it. */
function liftAboveWhatAsks(element: HTMLElement): void {
  // The toast is positioned against its parent, so the parent's lower edge is the zero from which
  // the final offset is counted.
  const edge = element.parentElement!.getBoundingClientRect().bottom;
  const { left, right, height } = element.getBoundingClientRect();
  // Boxes without height or beside the toast cannot be covered and drop out. Going from the lowest
  // top edge upwards makes one pass enough: after a lift, the toast ends above all boxes already
  // handled.
  const lowestFirst = [...document.querySelectorAll(asking)]
    .map((other) => other.getBoundingClientRect())
    .filter((box) => box.height > 0 && box.left < right && box.right > left)
    .toSorted((a, b) => b.top - a.top);
  let bottom = edge - GAP;
  for (const box of lowestFirst) {
    // With edge 800 and height 60, bottom starts at 784 and the toast spans 724 to 784. A box from
    // 740 to 790 overlaps that, so bottom becomes 732 and the style gets 68px.
    if (box.top < bottom && box.bottom > bottom - height) bottom = box.top - GAP / 2;
  }
  element.style.bottom = `${edge - bottom}px`;
}

function Item({ item }: { item: StatusItem }) {
  const { id, severity, label, value, dot = false, a11yLabel, tooltip, onClick } = item;
  const content = (
    <>
      {a11yLabel && <span className="sr-only">{a11yLabel}</span>}
      {dot ? (
        <span
          data-testid={`status-bar-dot-${id}`}
          className={cn('inline-block size-1.5 rounded-full', severityDot[severity])}
        />
      ) : (
        <span aria-hidden={Boolean(a11yLabel)} className={cn('flex gap-1', glassText[severity])}>
          {label && <span>{label}</span>}
          {value && <span className="tabular-nums">{value}</span>}
        </span>
      )}
    </>
  );
  // An empty tooltip becomes undefined too, so no empty title attribute is rendered.
  const title = tooltip || undefined;
  if (!onClick) return <span title={title}>{content}</span>;
  return (
    <button type="button" title={title} onClick={onClick} className="rounded-code px-1 hover:bg-accent/60">
      {content}
    </button>
  );
}

const glassText = {
  info: '',
  success: 'text-glass-success',
  warning: 'text-glass-warning',
  error: 'text-glass-destructive',
} as const;
