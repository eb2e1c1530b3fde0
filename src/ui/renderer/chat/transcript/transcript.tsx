/*
 * Draws a conversation as a list of turns. Transcript turns its props into contexts that the cards
 * far below read; TurnList derives turns from the entries, mounts a window of them and hands each
 * to TurnView. A search match or a revealed message is an index into the entries, which is mapped
 * to its turn, mounted, and then scrolled to through a data attribute. A checkpoint view cuts the
 * entries first, so turns and jumps are worked out on the cut list.
 */
import { use, useEffect, useImperativeHandle, useMemo, useRef, useState } from 'react';
import { isTurnBoundary, type TranscriptEntries } from '../../../../shared/transcript-entries.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { ReadingPositionContext } from './reading-position.ts';
import { searchMarksLook, useSearchMarks } from './search-marks.ts';
import { useTerminalAgentObservation } from './terminal-observation.ts';
import {
  AfterUserMessageContext,
  HighlightContext,
  MessageEditContext,
  ObservedCommandsContext,
  PreviewTargetContext,
  StarredContext,
  TranscriptActionsContext,
  type TranscriptSettings,
  TranscriptSettingsContext,
} from './transcript-context.ts';
import type { CheckpointView, TranscriptHandle, TranscriptProps } from './transcript-props.ts';
import { TurnView } from './turn-view.tsx';
import { useTurnWindow } from './turn-window.ts';
import { rememberTurns } from './turns.ts';
import { useSteadyCallbacks } from './use-steady-callbacks.ts';

/**
 * Kept outside the component so that the fallback is the same function on every render and
 * StarredContext does not change for nothing.
 */
const nothingStarred = () => false;

/** The messages of a conversation, and the work behind them. Whatever scrolls it stands around it. */
export function Transcript(props: TranscriptProps) {
  const { currentSessionId: sessionId, viewMode, actions, edit, search, renderAfterUserMessage } = props;
  const { processingDisplayLevel: level = 'full', showTokenCostBadge: showsCost = true, activeVendor } = props;
  const { debugStreamEnabled: tracesStream = false, workGroupsForceOpen: keepsWorkOpen = false } = props;
  const isReadOnly = Boolean(viewMode);
  // A context value must keep its identity: a new object on each render would re-render every
  // mounted TurnView, since memo does not hold back a context change.
  const settings = useMemo<TranscriptSettings>(
    () => ({ sessionId, level, activeVendor, showsCost, tracesStream, keepsWorkOpen, isReadOnly }),
    [sessionId, level, activeVendor, showsCost, tracesStream, keepsWorkOpen, isReadOnly],
  );
  const { isEntryStarred = nothingStarred, ...callbacks } = actions ?? {};
  const steady = useSteadyCallbacks({ ...callbacks, onPreviewTarget: props.onPreviewTarget });
  const observed = useTerminalAgentObservation(sessionId, props.observeTerminal ?? false, props.entries.length);
  const commands = useMemo(() => new Map(observed.commands.map((command) => [command.toolUseId, command])), [observed]);
  const { t } = useI18n();
  // TurnList is keyed by session, so another session mounts a fresh list: the window, the last
  // match and the pending jump do not carry over.
  return (
    <TranscriptSettingsContext value={settings}>
      <TranscriptActionsContext value={steady}>
        <StarredContext value={isEntryStarred}>
          <MessageEditContext value={isReadOnly ? undefined : edit}>
            <HighlightContext value={search?.searchOpen ? (search.searchHighlight ?? '') : ''}>
              <PreviewTargetContext value={steady.onPreviewTarget}>
                <ObservedCommandsContext value={commands}>
                  <AfterUserMessageContext value={renderAfterUserMessage}>
                    <TurnList key={sessionId} {...props} />
                  </AfterUserMessageContext>
                </ObservedCommandsContext>
              </PreviewTargetContext>
            </HighlightContext>
          </MessageEditContext>
        </StarredContext>
      </TranscriptActionsContext>
      {observed.error && (
        <p role="status" data-testid="terminal-observation-error" className="mt-3 text-meta text-muted-foreground">
          {t(`terminalObservation.${observed.error}`)}
        </p>
      )}
    </TranscriptSettingsContext>
  );
}

function TurnList({
  entries: all,
  streaming,
  viewMode,
  search,
  turnSummaryByTurnStart: summaries,
  ref,
}: TranscriptProps) {
  const container = useRef<HTMLDivElement>(null);
  const position = use(ReadingPositionContext);
  const entries = useMemo(() => (viewMode ? entriesBefore(all, viewMode) : all), [all, viewMode]);
  const [derive] = useState(rememberTurns);
  const turns = useMemo(() => derive(entries), [derive, entries]);
  const mounted = useTurnWindow(turns.length, position);
  // Undefined while the search is closed or has no matches. With matches [3, 9] and searchIdx 1 it
  // is entry 9.
  const foundIdx = search?.searchOpen ? search.searchMatches[search.searchIdx ?? 0] : undefined;
  useSearchMarks(container, use(HighlightContext), entries);

  // Held in an object so that a second jump to the same index is a new value and runs the effect
  // again.
  const [jump, setJump] = useState<{ idx: number }>();
  const jumpTo = (idx: number) => {
    // Takes the last turn that starts at or before the entry: with starts 0, 4 and 9, entry 6 lies
    // in turn 1.
    mounted.showAround(turns.findLastIndex(({ start }) => start <= idx));
    setJump({ idx });
  };
  const [lastFound, setLastFound] = useState(foundIdx);
  // Setting state during the render makes React render again before it commits, so the match's
  // turn is mounted when the effect runs. Without lastFound this would loop. A match already there
  // at mount causes no jump.
  if (foundIdx !== lastFound) {
    setLastFound(foundIdx);
    if (foundIdx !== undefined) jumpTo(foundIdx);
  }
  // Depends on the jump alone, so that entries arriving later do not pull the reader back to an
  // old target.
  useEffect(() => {
    if (!jump) return;
    const { idx } = jump;
    const place = (name: string, at: number) => container.current?.querySelector(`[data-${name}="${at}"]`);
    const turn = turns.findLast(({ start }) => start <= idx);
    position?.leaveEnd();
    // A tool group has no element with its own index, nor has an entry that the level hides; the
    // jump then goes to the start of its turn.
    (place('entry-idx', idx) ?? place('turn-start', turn?.start ?? 0))?.scrollIntoView({ block: 'center' });
  }, [jump]); // oxlint-disable-line react/exhaustive-deps

  useImperativeHandle(ref, (): TranscriptHandle => ({
    revealMessage: (messageId) => {
      // An unknown id answers false and moves nothing. True means that the jump is set; the scroll
      // follows after the commit.
      const idx = entries.findIndex((entry) => 'messageId' in entry && entry.messageId === messageId);
      if (idx !== -1) jumpTo(idx);
      return idx !== -1;
    },
  }));
  useEffect(() => {
    if (streaming) position?.noteNews();
  }, [entries, streaming, position]);

  return (
    <div ref={container} className={`flex flex-col gap-8 ${searchMarksLook}`}>
      {mounted.first > 0 && <span ref={mounted.topEdge} aria-hidden="true" className="-mb-8 h-px" />}
      {turns.slice(mounted.first, mounted.end).map((turn, index) => {
        const isLast = mounted.first + index === turns.length - 1;
        const end = turn.start + turn.entries.length;
        // Only the turn that holds the match gets foundIdx, so stepping through matches does not
        // re-render the other turns.
        const isFound = foundIdx !== undefined && foundIdx >= turn.start && foundIdx < end;
        return (
          <div
            key={turn.start}
            data-turn-start={turn.start}
            className={cn('-m-2 p-2', !isLast && '[contain-intrinsic-size:auto_600px] [content-visibility:auto]')}
          >
            <TurnView
              turn={turn}
              isLast={isLast}
              isLive={isLast && streaming && !viewMode}
              foundIdx={isFound ? foundIdx : undefined}
              summary={summaries?.get(turn.start)}
            />
          </div>
        );
      })}
      {mounted.end < turns.length && <span ref={mounted.bottomEdge} aria-hidden="true" className="-mt-8 h-px" />}
    </div>
  );
}

/** The conversation as a checkpoint found it: up to the checkpoint's own mark, where the list still has it. */
function entriesBefore(entries: TranscriptEntries, view: CheckpointView): TranscriptEntries {
  const { compactNum, slicedRangeEnd } = view;
  if (view.entries) return view.entries;
  const mark = entries.findIndex((entry) => entry.kind === 'checkpoint' && entry.compactNum === compactNum);
  // A missing mark gives -1, which as an end would keep all but the last entry; raised to 0 it
  // gives an empty cut.
  const before = entries.slice(0, Math.max(0, mark));
  // A cut without a turn boundary holds no turn to show, so the view's range end decides instead.
  return before.some(isTurnBoundary) ? before : entries.slice(0, slicedRangeEnd);
}
