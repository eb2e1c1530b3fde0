/*
 * Gathers the steps of a turn under a button that unfolds them, with a label for running, stopped
 * or completed work. WorkGroup owns the open state, which starts out open for a running turn and
 * is reset when streaming ends. A parent can also force the steps open without changing that
 * state. useStreamTrace logs these changes to the console when the transcript settings ask for it.
 */
import { type ReactNode, use, useEffect, useId, useRef, useState } from 'react';
import { useI18n } from '../../../i18n-provider.tsx';
import { durationUnits, formatDuration } from '../../../kit/format-duration.ts';
import { Icon } from '../../../kit/icon.tsx';
import { Spinner } from '../../../kit/spinner.tsx';
import { TranscriptSettingsContext } from '../transcript-context.ts';

export interface WorkGroupProps {
  stepCount: number;
  streaming: boolean;
  children?: ReactNode;
  turnDurationMs?: number | undefined;
  completed?: boolean;
  progressLabel?: string | undefined;
  forceOpen?: boolean;
}

// The steps of a turn under one line. Open while the work goes on; it folds when the turn ends, whatever was clicked.
export function WorkGroup(props: WorkGroupProps) {
  const { stepCount, streaming, children, completed = false, forceOpen = false } = props;
  const { t } = useI18n();
  const [isOpen, setIsOpen] = useState(streaming);
  const [wasStreaming, setWasStreaming] = useState(streaming);
  // Setting state while drawing makes React redo this component at once, before anything reaches
  // the screen; an effect would first show the finished turn still open. The comparison stops the
  // loop, as both values are equal in the second run. A new start of streaming leaves isOpen as it
  // is.
  if (wasStreaming !== streaming) {
    setWasStreaming(streaming); // in the same drawing: the answer below must not move twice
    if (!streaming) setIsOpen(false);
  }
  const { wgId, trace } = useStreamTrace({ streaming, open: isOpen, forceOpen, stepCount });
  const stepsId = useId();
  const hasSteps = stepCount > 0;
  // forceOpen only adds to isOpen, so when it ends the group falls back to the user's own choice.
  const showsSteps = hasSteps && (isOpen || forceOpen);
  return (
    <div data-testid="work-group" data-wg-id={wgId} className="min-w-0">
      <button
        type="button"
        disabled={!hasSteps}
        aria-expanded={hasSteps ? showsSteps : undefined}
        aria-controls={hasSteps ? stepsId : undefined}
        onClick={() => {
          // isOpen is still the value from before the click here.
          trace('click-toggle', { prevOpen: isOpen });
          setIsOpen(!isOpen);
        }}
        className="flex h-8 max-w-full items-center gap-2 rounded-control pr-2 text-ui text-muted-foreground enabled:hover:text-foreground"
      >
        {streaming && <Spinner size={16} className="p-0.5" />}
        {!streaming && hasSteps && <Icon name={showsSteps ? 'chevronDown' : 'chevronRight'} />}
        <WorkLabel {...props} />
        {!streaming && !completed && hasSteps && (
          <span className="text-meta">
            · {t(stepCount === 1 ? 'workGroup.stepCountOne' : 'workGroup.stepCount', { count: stepCount })}
          </span>
        )}
      </button>
      {showsSteps && (
        <div id={stepsId} className="ml-2 border-l border-border pl-3 [overflow-anchor:none]">
          {children}
        </div>
      )}
    </div>
  );
}

function WorkLabel({ streaming, completed, turnDurationMs, progressLabel }: WorkGroupProps) {
  const { t, locale } = useI18n();
  // Order matters: a running turn shows its progress even if completed is set. A missing or
  // negative duration gives the plain completed label, while 0 is passed on to be formatted.
  const label = () => {
    if (streaming) return progressLabel ?? t('workGroup.working');
    if (!completed) return t('workGroup.work');
    if (turnDurationMs === undefined || turnDurationMs < 0) return t('workGroup.completed');
    return t('workGroup.completedWithDuration', { duration: formatDuration(turnDurationMs, durationUnits(locale)) });
  };
  return <span className="truncate">{label()}</span>;
}

/**
 * Shared by all groups in the window, so that their ids differ in the log.
 */
let groupCount = 0;

interface TracedState {
  streaming: boolean;
  open: boolean;
  forceOpen: boolean;
  stepCount: number;
}

/** Tells a developer when and why a group opened or folded. */
function useStreamTrace({ streaming, open, forceOpen, stepCount }: TracedState) {
  const { tracesStream } = use(TranscriptSettingsContext);
  // Decided once, when the group mounts: switching tracing on later affects only groups mounted
  // after that. An undefined id also turns off every log call below.
  const [wgId] = useState(() => (tracesStream ? ++groupCount : undefined));
  const trace = (event: string, facts: object) => {
    if (wgId !== undefined) console.debug('[transcript] WG', event, { wgId, ...facts });
  };
  // Keeps the values of the first drawing, since the mount effect must report those and not later
  // ones.
  const first = useRef({ streaming, stepCount, openInitial: open });
  const prevStreaming = useRef(streaming);
  useEffect(() => {
    if (wgId === undefined) return undefined;
    console.debug('[transcript] WG', 'mount', { wgId, ...first.current });
    return () => console.debug('[transcript] WG', 'unmount', { wgId });
  }, [wgId]);
  useEffect(() => {
    // The previous value has to be read before it is overwritten below. When streaming goes from
    // true to false, this logs willCollapse true together with open false, because WorkGroup has
    // already folded the group while drawing.
    const willCollapse = prevStreaming.current && !streaming;
    trace('effect', { streaming, prevStreaming: prevStreaming.current, open, forceOpen, willCollapse });
    prevStreaming.current = streaming;
  }, [open, forceOpen, streaming]); // oxlint-disable-line react/exhaustive-deps
  if (streaming) trace('render', { streaming, open, forceOpen, stepCount });
  return { wgId, trace };
}
