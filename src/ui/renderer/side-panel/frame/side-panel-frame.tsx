import type { ReactNode, Ref, TransitionEvent } from 'react';
import type { usePresence } from '../../hooks/use-presence.ts';
import { cn } from '../../kit/class-names.ts';

export interface SidePanelFrameProps {
  motion: ReturnType<typeof usePresence>;
  shouldOpen: boolean;
  width: number;
  mode: 'docked' | 'overlay';
  /** It holds no web page itself, and may lie over one. */
  abovePages?: boolean;
  /** How far a panel over the chat stays above the bottom. */
  overlayBottom?: number;
  /** Its width follows the pointer: nothing may lag behind. */
  resizing: boolean;
  id?: string;
  testId?: string;
  children: ReactNode;
  ref?: Ref<HTMLDivElement>;
}

/** Slides a panel in beside a chat, or over it. While it is folded, neither pointer nor keyboard gets in. */
export function SidePanelFrame(props: SidePanelFrameProps) {
  const {
    motion,
    shouldOpen,
    width,
    mode,
    abovePages = false,
    overlayBottom = 0,
    resizing,
    id,
    testId,
    children,
    ref,
  } = props;
  const { present, expanded, settleClosed } = motion;
  const docked = mode === 'docked';
  const settle = ({ target, currentTarget }: TransitionEvent) => {
    if (target === currentTarget && !shouldOpen) settleClosed();
  };
  return (
    <div
      ref={ref}
      id={id}
      data-testid={testId}
      data-panel-mode={mode}
      aria-hidden={!expanded}
      inert={!expanded}
      onTransitionEnd={(event) => {
        if (event.propertyName === 'width') settle(event);
      }}
      onTransitionCancel={settle}
      style={{
        width: expanded ? width : 0,
        maxWidth: shouldOpen ? width : 0,
        ...(!docked && { bottom: overlayBottom }),
      }}
      className={cn(
        'group/panel shrink-0 overflow-hidden',
        docked ? 'relative self-stretch' : ['absolute top-0 right-0', abovePages ? 'z-30' : 'z-20'],
        !present && 'hidden',
        !expanded && 'pointer-events-none translate-x-3',
        !expanded && docked && 'opacity-0',
        !resizing && 'transition-[width,opacity,translate] duration-(--motion-layout) motion-reduce:transition-none',
      )}
    >
      {children}
    </div>
  );
}
