/*
 * Turns a memory notice into the translation key and title that its line shows, and sorts skip
 * reasons into four coarse classes. The list takes its text from one lookup and decides on the
 * retry and details buttons by the other. Both are pure functions of the notice.
 */
import type { MemorySkipReason } from '../../../../../shared/memory-save-result.ts';
import type { MemoryNotice } from './memory-save-notices.ts';

export type SkipClass = 'secret' | 'instruction' | 'nothing' | 'failed';

/**
 * The Record type demands an entry for each reason, so a new MemorySkipReason does not compile
 * until it has a class.
 */
const CLASSES: Readonly<Record<MemorySkipReason, SkipClass>> = {
  'sensitive-input': 'secret',
  credential: 'secret',
  'authorization-key': 'secret',
  'unsafe-text': 'instruction',
  'external-context': 'instruction',
  'reviewer-skip': 'nothing',
  'reviewer-unavailable': 'failed',
  'invalid-review': 'failed',
  shutdown: 'failed',
  'write-failed': 'failed',
  'input-too-large': 'failed',
};

/**
 * Undefined for a notice that was not skipped, which the list reads as no retry for a save and no
 * details.
 */
export const skipClassOf = ({ state }: MemoryNotice): SkipClass | undefined =>
  state.kind === 'skipped' ? CLASSES[state.reason] : undefined;

const UNDONE = { created: 'undoneSave', updated: 'undoneUpdate', deleted: 'undoneDelete' } as const;
const SKIPPED = {
  secret: 'skippedSecret',
  instruction: 'skippedInstruction',
  nothing: 'skippedNothing',
  failed: 'failed',
};

/**
 * A failed undo leaves the state 'saved', so it is checked there, before the operation. Otherwise
 * 'created' and 'updated' share the text 'saved', and a deletion has its own. Skipped notices have
 * an empty title.
 */
export function noticeText({ state, undoFailed }: MemoryNotice): { key: string; title: string } {
  const text = (name: string, title = '') => ({ key: `memorySaveNotice.${name}`, title });
  switch (state.kind) {
    case 'saved': {
      const { op, entry } = state.result;
      if (undoFailed) return text('undoFailed', entry.title);
      return text(op === 'deleted' ? 'deleted' : 'saved', entry.title);
    }
    case 'skipped':
      return text(SKIPPED[CLASSES[state.reason]]);
    case 'undone':
      return text(UNDONE[state.op], state.title);
    case 'not-undone':
      return text(state.why === 'changed' ? 'notUndone' : 'notUndoneExpired', state.title);
  }
}
