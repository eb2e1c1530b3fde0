/*
 * Makes the record of what the user asked for in a turn, against which a justification is later
 * measured, and checks such records when they come back. Creation answers unsuitable input with
 * null instead of an error, and validation repeats its rules on form, commands and time. Both take
 * the present time as a parameter, so one moment can be used for several checks.
 */
import { randomUUID } from 'node:crypto';
import { isUserKeyboardOrigin } from '../../../../shared/chat-origin.ts';
import { displaySafeLabel } from '../../../../shared/display-safe-text.ts';
import { TOOL_TIMEOUT_POLICY } from '../../../../shared/tool-timeout-policy.ts';
import { digestOf, frozenCopy } from './canonical-record.ts';
import {
  hasShape,
  isCurrentVersion,
  isDigest,
  isOneOf,
  isRationaleId,
  isText,
  isTime,
  normalizedText,
  type Shape,
} from './fields.ts';
import { RATIONALE_CONTRACT_VERSION, type RequestAnchor } from './records.ts';

/**
 * Ten minutes.
 */
const ANCHOR_TTL_MS = 600_000;
const MAX_INTENT = 500;

/** The model's round, the second look, the user's answer, and something for the steps between them. */
const { rationaleGenerationMs, rationaleScopeReviewMs, approvalGateUserWaitMs } = TOOL_TIMEOUT_POLICY;
/**
 * Added up from the shared timeouts, so a longer wait there also raises the time that
 * leavesTimeToJustify demands.
 */
const JUSTIFICATION_MS = rationaleGenerationMs + rationaleScopeReviewMs + approvalGateUserWaitMs + 60_000;

export interface AnchorInput {
  readonly inputOrigin: string;
  readonly sessionId: string;
  readonly turnId: string;
  readonly inputMessageId: string;
  readonly rawIntent: string;
  readonly now?: number;
  readonly ttlMs?: number;
}

/** Null where nothing was asked for in words: the calls of such a turn can't be justified by what the user wanted. */
export function createRequestAnchor(input: AnchorInput): RequestAnchor | null {
  const { inputOrigin, sessionId, turnId, inputMessageId, rawIntent, now = Date.now(), ttlMs = ANCHOR_TTL_MS } = input;
  const sanitizedIntent = displaySafeLabel(rawIntent, MAX_INTENT);
  if (!isUserKeyboardOrigin(inputOrigin) || ![sessionId, turnId, inputMessageId].every(isText(256))) return null;
  // Tested after cleaning, because a request that isn't empty can still have nothing left to
  // display.
  if (sanitizedIntent === '' || isCommand(sanitizedIntent)) return null;
  // A lifetime of zero would make expiresAt equal createdAt, which isValidRequestAnchor refuses.
  if (!isTime(now) || !isTime(ttlMs) || ttlMs === 0) return null;
  return frozenCopy<RequestAnchor>({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    anchorId: randomUUID(),
    sessionId,
    turnId,
    inputMessageId,
    inputOrigin,
    sanitizedIntent,
    intentDigest: digestOf({ inputOrigin, normalizedIntent: normalizedText(rawIntent) }),
    createdAt: now,
    expiresAt: now + ttlMs,
    rationaleRoundBudget: 1,
  });
}

/** Begun later, a justification could end with an answer of the user that comes too late to count. */
export const leavesTimeToJustify = ({ expiresAt }: Pick<RequestAnchor, 'expiresAt'>, now = Date.now()): boolean =>
  expiresAt - now >= JUSTIFICATION_MS;

/**
 * Expects cleaned text, as the slash counts only as the very first character.
 */
const isCommand = (intent: string) => intent.startsWith('/');

const ANCHOR: Shape<RequestAnchor> = {
  contractVersion: isCurrentVersion,
  anchorId: isRationaleId,
  sessionId: isText(256),
  turnId: isText(256),
  inputMessageId: isText(256),
  inputOrigin: isUserKeyboardOrigin,
  sanitizedIntent: isText(MAX_INTENT),
  intentDigest: isDigest,
  createdAt: isTime,
  expiresAt: isTime,
  rationaleRoundBudget: isOneOf(1),
};

/**
 * For an anchor created at 1000 that expires at 601000, a time of 600999 passes and 601000
 * doesn't. With allowExpired the later time passes too, but a time before 1000 still fails, as
 * does an anchor that ends no later than it began.
 */
export const isValidRequestAnchor = (anchor: unknown, now: number, allowExpired = false): anchor is RequestAnchor =>
  hasShape(anchor, ANCHOR) &&
  !isCommand(anchor.sanitizedIntent) &&
  anchor.expiresAt > anchor.createdAt &&
  anchor.createdAt <= now &&
  (allowExpired ? isTime(now) : anchor.expiresAt > now);
