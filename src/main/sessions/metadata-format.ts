/*
 * Turns an untyped metadata record into typed session metadata, and bounds such metadata again
 * before a save. A table gives each field a reader that answers the accepted value or undefined,
 * and undefined fields are left out. Both ways end in the same check of the peer binding, the one
 * place here that throws instead of dropping a field. Loading runs the whole table; saving runs
 * only a few of its readers and cuts two more fields by hand.
 */
import { CodedError } from '../../shared/coded-error.ts';
import { isRecord } from '../../shared/is-record.ts';
import { parseWorkBoardOriginSessionId } from '../../shared/session-ids.ts';
import {
  type CompactionCheckpoint,
  isA2ATaskState,
  isSessionKind,
  isTerminalTaskState,
  SESSION_TASK_STATUSES,
  type SessionGoal,
  type SessionMetadata,
  type SessionTask,
} from '../../shared/session-rows.ts';
import type { WireBindingRules } from './contracts.ts';
import { isSafeSessionId } from './session-folders.ts';

// The metadata of a session as its file may hold them. What does not fit is dropped field by field, so that an old or a
// damaged record still says what it can.

const PROJECT_ROOT_CHARS = 4_096;
const NAME_CHARS = 200;
const TITLE_CHARS = 200;
/** Longer than any summary that a compaction writes: a reopened conversation must not lose the end of it. */
const PREAMBLE_CHARS = 400_000;

type Reader<T> = (value: unknown) => T | undefined;

const text: Reader<string> = (value) => (typeof value === 'string' ? value : undefined);
/**
 * Refuses a text that is too long, where `cutText` shortens it: a project root of 5,000 characters
 * is dropped, but a name of 250 keeps its first 200.
 */
const textUpTo =
  (chars: number): Reader<string> =>
  (value) =>
    typeof value === 'string' && value.length <= chars ? value : undefined;
const cutText =
  (chars: number): Reader<string> =>
  (value) =>
    text(value)?.slice(0, chars);
/**
 * Zero counts; -1, 1.5 and the string "3" do not, as nothing is converted.
 */
const count: Reader<number> = (value) =>
  Number.isInteger(value) && (value as number) >= 0 ? (value as number) : undefined;
const oneOf =
  <T extends string>(...allowed: readonly T[]): Reader<T> =>
  (value) =>
    allowed.find((one) => one === value);
/**
 * Entries that do not fit are skipped one by one. A list with none left reads as absent, never as
 * empty.
 */
const listOf =
  <T>(item: Reader<T>): Reader<T[]> =>
  (value) => {
    const items = Array.isArray(value) ? value.flatMap((entry) => item(entry) ?? []) : [];
    return items.length > 0 ? items : undefined;
  };

/**
 * One bad required field drops the whole checkpoint; only `compactNum` may be missing. `summary`
 * must be present, with null as its empty form.
 */
const checkpoint: Reader<CompactionCheckpoint> = (value) => {
  if (!isRecord(value)) return undefined;
  const { id, triggeredAt, ctxUsageAtTrigger: usage, summary } = value;
  const trigger = oneOf('manual', 'auto-compact')(value.trigger);
  const messageCountAtTrigger = count(value.messageCountAtTrigger);
  const compactNum = count(value.compactNum);
  if (typeof id !== 'string' || id === '' || typeof triggeredAt !== 'string' || !trigger) return undefined;
  // Usage is a fraction from 0 to 1 inclusive. The negated range also refuses NaN, which a plain
  // `usage < 0 || usage > 1` would let through.
  if (typeof usage !== 'number' || !(usage >= 0 && usage <= 1) || messageCountAtTrigger === undefined) return undefined;
  if (summary !== null && typeof summary !== 'string') return undefined;
  return {
    id,
    triggeredAt,
    trigger,
    ctxUsageAtTrigger: usage,
    summary,
    messageCountAtTrigger,
    ...(compactNum !== undefined && { compactNum }),
  };
};

const task: Reader<SessionTask> = (value) => {
  if (!isRecord(value)) return undefined;
  const { id, content } = value;
  const status = oneOf(...SESSION_TASK_STATUSES)(value.status);
  if (typeof id !== 'string' || id === '' || typeof content !== 'string' || !status) return undefined;
  return { id, content, status };
};

const goal: Reader<SessionGoal> = (value) => {
  if (!isRecord(value)) return undefined;
  const { createdAt, updatedAt } = value;
  const status = oneOf('running', 'paused', 'complete')(value.status);
  const round = count(value.round);
  const ceiling = count(value.ceiling);
  if (typeof value.text !== 'string' || !status || round === undefined || ceiling === undefined) return undefined;
  if (typeof createdAt !== 'string' || typeof updatedAt !== 'string') return undefined;
  return { text: value.text, status, round, ceiling, createdAt, updatedAt };
};

const origin: Reader<string> = (value) =>
  isSafeSessionId(value) || parseWorkBoardOriginSessionId(value) !== null ? (value as string) : undefined;

// In the order in which a file holds them.
const FIELDS: { readonly [K in keyof SessionMetadata]-?: Reader<NonNullable<SessionMetadata[K]>> } = {
  // The only reader that always answers: a missing or unknown kind becomes `main`, so each
  // normalized record has one.
  sessionKind: (value) => (isSessionKind(value) ? value : 'main'),
  routineId: text,
  routineTitle: text,
  routineFiredAt: text,
  projectRoot: textUpTo(PROJECT_ROOT_CHARS), // a part of a path is another folder
  projectName: cutText(NAME_CHARS),
  parentSessionId: (value) => (isSafeSessionId(value) ? value : undefined),
  summaryPreamble: cutText(PREAMBLE_CHARS),
  checkpoints: listOf(checkpoint),
  // Trimmed before it is cut, so leading blanks do not use up the 200 characters. A blank title
  // becomes absent.
  title: (value) => text(value)?.trim().slice(0, TITLE_CHARS) || undefined,
  branchedFromCompactNum: count,
  branchedAt: text,
  // Unlike `listOf`, this keeps an empty list, because for a bound session no tools at all is a
  // valid grant that differs from a missing list.
  sourceTools: (value) => (Array.isArray(value) ? value.filter((name) => typeof name === 'string') : undefined),
  profileModel: text,
  profileMode: text,
  originSessionId: origin,
  a2aWireHandlerId: text,
  a2aWireInternalOrigin: text,
  originToolUseId: textUpTo(256),
  spawnId: textUpTo(128),
  subAgentTitle: cutText(NAME_CHARS),
  budgetResumeCount: count,
  questionAnswerCount: count,
  resumeCount: count,
  cumulativeRounds: count,
  subAgentTaskState: (value) => (isA2ATaskState(value) ? value : undefined),
  subAgentSuspensionReason: oneOf('budget', 'question'),
  subAgentSuspensionPrompt: cutText(PREAMBLE_CHARS),
  tasks: listOf(task),
  goal,
  archivedAt: text,
  unreadSince: text,
  paneTabId: (value) => text(value) || undefined,
};

/**
 * Walks the table and not the given value, so keys that the table does not know are dropped.
 */
export function normalizeSessionMetadata(value: Record<string, unknown>, rules?: WireBindingRules): SessionMetadata {
  const metadata: SessionMetadata = Object.fromEntries(
    Object.entries(FIELDS)
      .map(([name, read]) => [name, read(value[name])])
      .filter(([, field]) => field !== undefined),
  );
  if (metadata.sourceTools?.length === 0 && !isWireBound(metadata)) delete metadata.sourceTools;
  // The check gets the raw tool list. The reader would turn `["a", 5]` into `["a"]`, and a damaged
  // grant would then pass as a whole one.
  assertWireBinding({ ...metadata, sourceTools: value.sourceTools as string[] | undefined }, rules);
  return metadata;
}

/** What a save changes of the record that it is given; everything else is written as it is. */
export function boundSessionMetadata(metadata: SessionMetadata, rules?: WireBindingRules): SessionMetadata {
  const bounded: SessionMetadata = { ...metadata };
  for (const name of ['sessionKind', 'projectRoot', 'projectName', 'subAgentSuspensionPrompt'] as const) {
    // Dropping or cutting follows the same readers as loading, so a missing `sessionKind` is
    // written as `main` and a project root that is too long is removed.
    setField(bounded, name, FIELDS[name](metadata[name]));
  }
  if (bounded.summaryPreamble !== undefined) bounded.summaryPreamble = bounded.summaryPreamble.slice(0, PREAMBLE_CHARS);
  // Cut but not trimmed, and an empty title stays; loading does the rest.
  if (bounded.title !== undefined) bounded.title = bounded.title.slice(0, TITLE_CHARS);
  assertWireBinding(bounded, rules);
  return bounded;
}

function setField<K extends keyof SessionMetadata>(
  metadata: SessionMetadata,
  name: K,
  value: SessionMetadata[K],
): void {
  if (value === undefined) delete metadata[name];
  else metadata[name] = value;
}

/**
 * One of the two fields is enough, so that a half binding reaches the check instead of passing as
 * an ordinary session.
 */
export const isWireBound = ({ a2aWireHandlerId, a2aWireInternalOrigin }: SessionMetadata): boolean =>
  a2aWireHandlerId !== undefined || a2aWireInternalOrigin !== undefined;

/** A session that works for a peer may only do what the peer was given: a half-true binding is refused whole. */
function assertWireBinding(metadata: SessionMetadata, rules: WireBindingRules | undefined): void {
  if (!isWireBound(metadata)) return;
  const { a2aWireHandlerId: handlerId, a2aWireInternalOrigin: internalOrigin, sourceTools } = metadata;
  // A bound session may lack its project root only when its task has ended and no suspension is
  // left on it.
  const isDetached =
    isTerminalTaskState(metadata.subAgentTaskState) &&
    metadata.subAgentSuspensionReason === undefined &&
    metadata.subAgentSuspensionPrompt === undefined;
  // Without rules no binding can hold, so a bound record is refused then. The internal origin must
  // also equal `originSessionId`. Since loading drops a project root over 4,096 characters, a
  // bound session with such a root throws here unless it is detached.
  const holds =
    rules !== undefined &&
    handlerId !== undefined &&
    rules.isValidHandlerId(handlerId) &&
    internalOrigin !== undefined &&
    rules.isValidInternalOrigin(internalOrigin) &&
    internalOrigin === metadata.originSessionId &&
    Array.isArray(sourceTools) &&
    sourceTools.every((name) => typeof name === 'string' && name !== '' && name.length <= 256) &&
    (Boolean(metadata.projectRoot) || isDetached);
  if (!holds) {
    throw new CodedError('a2a-wire-binding-invalid', 'invalid A2A wire binding metadata (a2a-wire-binding-invalid)');
  }
}
