import type { ReactNode, Ref } from 'react';
import type { TranscriptEntries, UserEntry } from '../../../../shared/transcript-entries.ts';
import type { TurnSummary } from '../../../../shared/turn-summary.ts';
import type { PreviewTarget } from './changes/turn-changes.ts';
import type { EntryRef, MessageEdit, TranscriptActions } from './transcript-context.ts';
import type { ProcessingDisplayLevel } from './turn-parts.ts';

export interface SearchMarks {
  searchOpen?: boolean;
  searchMatches: readonly number[];
  searchMatchSet: ReadonlySet<number>;
  /** Which of the matches is looked at. */
  searchIdx?: number;
  searchHighlight?: string;
}

export interface CheckpointView {
  compactNum: number;
  slicedRangeEnd: number;
  /** What stood there then. A conversation that was loaded after its compaction holds it no more. */
  entries?: TranscriptEntries;
}

export interface TranscriptHandle {
  /** Brings a message on screen; false when the conversation does not hold it. */
  revealMessage: (messageId: string) => boolean;
}

export interface TranscriptProps {
  /** The conversation, oldest first. */
  entries: TranscriptEntries;
  streaming: boolean;
  observeTerminal?: boolean;
  currentSessionId?: string | undefined;
  /** The summary of each finished turn, by the index of the turn's first entry. */
  turnSummaryByTurnStart?: ReadonlyMap<number, TurnSummary>;
  edit?: MessageEdit | undefined;
  search?: SearchMarks | undefined;
  actions?: (TranscriptActions & { isEntryStarred?: (ref: EntryRef) => boolean }) | undefined;
  viewMode?: CheckpointView | null;
  activeVendor?: string | undefined;
  showTokenCostBadge?: boolean;
  debugStreamEnabled?: boolean;
  workGroupsForceOpen?: boolean;
  processingDisplayLevel?: ProcessingDisplayLevel;
  onPreviewTarget?: ((target: PreviewTarget) => void) | undefined;
  renderAfterUserMessage?: ((ref: EntryRef<UserEntry>) => ReactNode) | undefined;
  ref?: Ref<TranscriptHandle>;
}
