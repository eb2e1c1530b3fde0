/*
 * Draws one turn. TurnView gets the ordered parts from partsOfTurn and wraps each in an element,
 * which carries the entry index where the part is a single entry. PartView then picks an entry
 * card, an open list of steps or a folded work group. While the turn runs, a live line stands
 * below the parts; once it is over, the last answer receives the summary and the closing props
 * instead.
 */
import { memo, use, useMemo } from 'react';
import type { TranscriptEntry } from '../../../../shared/transcript-entries.ts';
import type { TurnSummary } from '../../../../shared/turn-summary.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { ErrorBoundary } from '../../kit/error-boundary.tsx';
import { AskUserAnswerCard } from './entries/ask-user-answer-card.tsx';
import { AssistantCard } from './entries/assistant-card.tsx';
import { CheckpointDivider } from './entries/checkpoint-divider.tsx';
import { ImportedTriggerCard } from './entries/imported-trigger-card.tsx';
import { ReasoningCard } from './entries/reasoning-card.tsx';
import { UserMessage } from './entries/user-message.tsx';
import { WorkGroup } from './entries/work-group.tsx';
import { PermissionReviewStatusCard } from './tools/permission-review-card.tsx';
import { ToolRow } from './tools/tool-row.tsx';
import { ObservedCommandsContext, TranscriptSettingsContext } from './transcript-context.ts';
import { partsOfTurn, type TurnPart, type TurnParts, type WorkStep } from './turn-parts.ts';
import type { Turn } from './turns.ts';

export interface TurnViewProps {
  turn: Turn;
  isLast: boolean;
  /** The turn is running. */
  isLive: boolean;
  /** The entry at which a search stopped, when it is in this turn. */
  foundIdx?: number | undefined;
  /**
   * Comes from the transcript's map and wins over a turn_summary entry found among the turn's own
   * entries.
   */
  summary?: TurnSummary | undefined;
}

/**
 * The memo works only while an unchanged turn stays the same object. Then text streaming into the
 * last turn leaves the earlier ones alone, though a change of the settings context still
 * re-renders them all.
 */
export const TurnView = memo(function TurnView({ turn, isLast, isLive, foundIdx, summary }: TurnViewProps) {
  const { level } = use(TranscriptSettingsContext);
  const shape = useMemo(() => partsOfTurn(turn, isLive, level), [turn, isLive, level]);
  // This is the part itself, not a number, and is compared by identity below. Assistant text
  // inside a work group is a step and does not count, so a turn with nothing but such text has no
  // closing part.
  const answerIdx = shape.parts.findLast((part) => part.kind === 'entry' && part.entry.kind === 'assistant');
  // A card that renders nothing leaves its wrapper empty, and empty:hidden then removes it so that
  // no double gap remains.
  return (
    <ErrorBoundary compact boundaryName="transcript-turn">
      <div className="flex flex-col gap-3">
        {shape.parts.map((part) => (
          <div
            key={part.key}
            data-entry-idx={part.kind === 'entry' ? part.idx : undefined}
            data-found={part.kind === 'entry' && part.idx === foundIdx ? '' : undefined}
            className="min-w-0 rounded-card empty:hidden data-found:bg-accent/40 data-found:outline-6 data-found:outline-accent/40"
          >
            <PartView
              part={part}
              turn={{ isLast, isLive, foundIdx, shape, summary: summary ?? shape.summary }}
              closesTurn={part === answerIdx && !isLive}
            />
          </div>
        ))}
        {isLive && <LiveLine shape={shape} />}
      </div>
    </ErrorBoundary>
  );
});

interface TurnState extends Pick<TurnViewProps, 'isLast' | 'isLive' | 'foundIdx' | 'summary'> {
  shape: TurnParts;
}

function PartView({ part, turn, closesTurn }: { part: TurnPart; turn: TurnState; closesTurn: boolean }) {
  const { keepsWorkOpen } = use(TranscriptSettingsContext);
  switch (part.kind) {
    case 'entry':
      return <EntryView entry={part.entry} idx={part.idx} turn={turn} closesTurn={closesTurn} />;
    // Not folded: work classed as live, and finished calls whose result is meant for the user.
    case 'steps':
      return <Steps steps={part.steps} foundIdx={turn.foundIdx} />;
    case 'work': {
      // Tool and review steps carry no idx, so only reasoning and text can match. The match forces
      // the group open, or the found text could stay folded away.
      const isFound = part.steps.some((step) => 'idx' in step && step.idx === turn.foundIdx);
      // Of several groups only the last one runs or completes, depending on isLive; the earlier
      // ones get false for both.
      return (
        <WorkGroup
          stepCount={part.steps.length}
          streaming={turn.isLive && part.isLast}
          completed={!turn.isLive && part.isLast}
          turnDurationMs={turn.summary?.turnDurationMs}
          progressLabel={turn.shape.statusText}
          forceOpen={keepsWorkOpen || isFound}
        >
          <Steps steps={part.steps} foundIdx={turn.foundIdx} />
        </WorkGroup>
      );
    }
  }
}

interface EntryViewProps {
  entry: TranscriptEntry;
  idx: number;
  turn: TurnState;
  closesTurn: boolean;
}

function EntryView({ entry, idx, turn, closesTurn }: EntryViewProps) {
  switch (entry.kind) {
    case 'user':
      return <UserMessage entry={entry} idx={idx} />;
    case 'assistant': {
      // Stays undefined for every answer but the closing one, and spreading undefined adds no
      // props to the card.
      const closing = closesTurn ? { closesTurn, isLastTurn: turn.isLast, summary: turn.summary } : undefined;
      return <AssistantCard entry={entry} idx={idx} {...closing} />;
    }
    case 'imported_trigger':
      return <ImportedTriggerCard entry={entry} />;
    case 'checkpoint':
      return <CheckpointDivider entry={entry} />;
    case 'ask_user_answer':
      return <AskUserAnswerCard entry={entry} />;
    case 'system':
      return <p className="text-meta text-muted-foreground">{entry.text}</p>;
    default:
      return null; // the steps and the summary have their own places
  }
}

/** Says that the work goes on, where the actions of the answer will stand. A group of steps says so itself. */
function LiveLine({ shape: { parts, statusText } }: { shape: TurnParts }) {
  const { t } = useI18n();
  // Open steps do not count here: a turn with only those still gets the line below.
  if (parts.some(({ kind }) => kind === 'work')) return <div aria-hidden="true" className="h-8" />;
  const isAnswering = parts.some((part) => part.kind === 'entry' && part.entry.kind === 'assistant');
  // The provider's status goes first, then the placeholder once answer text stands in the turn.
  // Before that the label is undefined and left to WorkGroup.
  const label = statusText ?? (isAnswering ? t('assistantCard.streamingPlaceholder') : undefined);
  return <WorkGroup stepCount={0} streaming progressLabel={label} />;
}

function Steps({ steps, foundIdx }: { steps: readonly WorkStep[]; foundIdx: number | undefined }) {
  // One tool_group entry yields a step for each of its calls, so those steps have no index of
  // their own and a jump cannot land on them.
  return steps.map((step) => (
    <div
      key={step.key}
      data-entry-idx={'idx' in step ? step.idx : undefined}
      className="-mx-1 px-1 [contain-intrinsic-size:auto_2rem] [content-visibility:auto]"
    >
      <StepView step={step} isFound={'idx' in step && step.idx === foundIdx} />
    </div>
  ));
}

function StepView({ step, isFound }: { step: WorkStep; isFound: boolean }) {
  const { sessionId } = use(TranscriptSettingsContext);
  const commands = use(ObservedCommandsContext);
  switch (step.kind) {
    case 'tool': {
      const { tool, review } = step;
      // Undefined when no command was observed under the id of this call.
      const sandbox = commands.get(tool.toolUseId)?.sandbox?.mode;
      return <ToolRow {...{ tool, review, sandbox, sessionId }} />;
    }
    case 'review':
      return <PermissionReviewStatusCard entry={step.entry} />;
    case 'reasoning':
      return <ReasoningCard entry={step.entry} isFound={isFound} />;
    case 'text':
      return (
        <div className="px-1 py-2">
          <AssistantCard entry={step.entry} idx={step.idx} />
        </div>
      );
  }
}
