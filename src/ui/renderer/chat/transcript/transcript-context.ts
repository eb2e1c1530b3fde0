import { createContext, type ReactNode } from 'react';
import type { AssistantEntry, UserEntry } from '../../../../shared/transcript-entries.ts';
import type { PreviewTarget } from './changes/turn-changes.ts';
import type { ObservedCommand } from './terminal-observation.ts';
import type { ProcessingDisplayLevel } from './turn-parts.ts';

// What the views inside a transcript read. Each context changes for one reason, so that a star or a search draws only the
// views again that show it.

/** Names the message that an action is about. */
export interface EntryRef<Entry = AssistantEntry | UserEntry> {
  entry: Entry;
  idx: number;
}

export interface TranscriptActions {
  onFork?: (ref: EntryRef) => void;
  onReturnHere?: (ref: EntryRef) => void;
  onToggleStar?: (ref: EntryRef) => void;
  onRetryEffort?: (ref: EntryRef) => void;
  onFeedback?: (ref: EntryRef, verdict: 'good' | 'bad') => void;
  handleEnterView?: (compactNum: number) => void;
  handleBranchFrom?: (compactNum: number) => void;
}

export interface TranscriptSettings {
  sessionId: string | undefined;
  level: ProcessingDisplayLevel;
  activeVendor: string | undefined;
  showsCost: boolean;
  tracesStream: boolean;
  keepsWorkOpen: boolean;
  /** An earlier state of the conversation is shown, which nobody can change. */
  isReadOnly: boolean;
}

export const TranscriptSettingsContext = createContext<TranscriptSettings>({
  sessionId: undefined,
  level: 'full',
  activeVendor: undefined,
  showsCost: true,
  tracesStream: false,
  keepsWorkOpen: false,
  isReadOnly: false,
});

/** The members stay the same functions from one drawing to the next. */
export const TranscriptActionsContext = createContext<TranscriptActions>({});

export const StarredContext = createContext<(ref: EntryRef) => boolean>(() => false);

export interface MessageEdit {
  editingEntryIdx: number | null;
  editBusy?: boolean;
  setEditingEntryIdx: (idx: number | null) => void;
  onEditSave: (ref: EntryRef<UserEntry>, text: string) => void;
}

export const MessageEditContext = createContext<MessageEdit | undefined>(undefined);

export const HighlightContext = createContext('');

export const PreviewTargetContext = createContext<((target: PreviewTarget) => void) | undefined>(undefined);

export const ObservedCommandsContext = createContext<ReadonlyMap<string, ObservedCommand>>(new Map());

export const AfterUserMessageContext = createContext<((ref: EntryRef<UserEntry>) => ReactNode) | undefined>(undefined);
