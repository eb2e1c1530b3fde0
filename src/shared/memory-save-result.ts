/*
 * Defines the event that reports a saved or skipped memory, and checks at run time that an unknown
 * value has that shape. The lists of reasons and operations are constants from which the types are
 * derived, so the guard and the types cannot drift apart.
 */
import { isRecord } from './is-record.ts';

// What became of something that the agent wanted to remember or forget. The notices of a conversation show it.
export const SKIP_REASONS = [
  'sensitive-input',
  'reviewer-skip',
  'credential',
  'authorization-key',
  'unsafe-text',
  'external-context',
  'reviewer-unavailable',
  'invalid-review',
  'shutdown',
  'write-failed',
  'input-too-large',
] as const;
export type MemorySkipReason = (typeof SKIP_REASONS)[number];

const SAVE_OPERATIONS = ['created', 'updated', 'deleted'] as const;

export interface SavedMemory {
  status: 'saved';
  op: (typeof SAVE_OPERATIONS)[number];
  entry: { id: string; filename: string; title: string; scope: 'project' | 'global' };
  undoToken?: string;
}

export interface MemorySaveResultEvent {
  sessionId: string;
  anchorMessageId?: string;
  result: SavedMemory | { status: 'skipped'; reason: MemorySkipReason };
}

const isText = (value: unknown): value is string => typeof value === 'string';
const isOptionalText = (value: unknown): boolean => value === undefined || isText(value);
/**
 * Compares with strict equality, so a value that is not a string matches no name and needs no
 * check before.
 */
const isOneOf = (names: readonly string[], value: unknown): boolean => names.some((name) => name === value);

/**
 * Extra fields are tolerated and stay on the value, since it is checked in place and not copied.
 * An unknown status fails, because whatever is not skipped must be saved.
 */
export function isMemorySaveResultEvent(value: unknown): value is MemorySaveResultEvent {
  if (!isRecord(value) || !isText(value.sessionId) || !isOptionalText(value.anchorMessageId)) return false;
  const { result } = value;
  if (!isRecord(result)) return false;
  if (result.status === 'skipped') return isOneOf(SKIP_REASONS, result.reason);
  const { status, op, undoToken, entry } = result;
  return (
    status === 'saved' &&
    isOneOf(SAVE_OPERATIONS, op) &&
    isOptionalText(undoToken) &&
    isRecord(entry) &&
    [entry.id, entry.filename, entry.title].every(isText) &&
    isOneOf(['project', 'global'], entry.scope)
  );
}
