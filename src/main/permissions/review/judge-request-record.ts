/*
 * Builds from a judge request a plain record of named fields, so a field added to the request
 * stays out until it is entered here too. `judgeRequestRecord` masks the free text it takes over
 * and hands the tool's arguments to `shownInput`, which spends one budget on all of them and
 * reports whether anything was lost. That report travels beside the record, not inside it. Text is
 * masked before it is shortened, because a cut through a secret could leave a piece that the
 * masking no longer recognises.
 */
import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import { SHELL_LITERAL_LIMITS } from '../../shell-analysis/limits.ts';
import type { JudgeRequest } from './judge.ts';

// The question as it leaves the host: without secrets, and bounded. Commands go whole as far as a rule could allow them,
// for a harmless beginning says nothing about the rest.

const MAX_VALUE = SHELL_LITERAL_LIMITS.commandLength;
const MAX_INPUT = 64 * 1024;
const MAX_MESSAGE = 2_000;
const SHOWN_MESSAGES = 3;

export const maskedText = (text: string): string => maskSensitiveData(text).masked;

export interface JudgeRequestRecord {
  readonly sessionId: string;
  readonly lane: JudgeRequest['lane'];
  readonly tool: {
    readonly name: string;
    readonly source: string;
    readonly category: string;
    readonly input: Readonly<Record<string, string>>;
  };
  readonly recentUserMessages: readonly string[];
  readonly cwd: string;
  readonly projectRoot?: string;
  readonly sandbox: string;
  readonly ruleVerdict: { readonly level: string; readonly reason: string };
  readonly policy: JudgeRequest['policy'];
}

export interface RecordedRequest {
  readonly record: JudgeRequestRecord;
  /** Whoever reads it can't vouch for the call as a whole. */
  readonly isCut: boolean;
}

/**
 * `isCut` speaks of the tool's arguments alone. Dropping all but the newest three messages, or
 * shortening one to 2000 characters, leaves it false.
 */
export function judgeRequestRecord(request: JudgeRequest): RecordedRequest {
  const { sessionId, lane, invocation, recentUserMessages, projectRoot, ruleVerdict, policy } = request;
  const { toolName, source, category, finalInput, executionCwd, sandboxCapability } = invocation;
  const { kind, confidence, reason } = sandboxCapability;
  const { input, isCut } = shownInput(finalInput);
  const record: JudgeRequestRecord = {
    sessionId,
    lane,
    tool: { name: toolName, source, category, input },
    recentUserMessages: recentUserMessages
      .slice(-SHOWN_MESSAGES)
      .map((message) => maskedText(message).slice(0, MAX_MESSAGE)),
    cwd: maskedText(executionCwd),
    ...(projectRoot !== undefined && { projectRoot: maskedText(projectRoot) }),
    sandbox: maskedText(`${kind} (${confidence}): ${reason}`),
    ruleVerdict: { level: ruleVerdict.level, reason: maskedText(ruleVerdict.reason) },
    policy: {
      mode: policy.mode,
      ...(policy.policyText !== undefined && { policyText: maskedText(policy.policyText) }),
    },
  };
  return { record, isCut };
}

function shownInput(finalInput: Readonly<Record<string, unknown>>) {
  const input: Record<string, string> = {};
  let room = MAX_INPUT;
  let isCut = false;
  for (const [name, value] of Object.entries(finalInput)) {
    // For undefined, `JSON.stringify` would return undefined instead of text, so a missing value
    // is shown as "null".
    const text = maskedText(typeof value === 'string' ? value : JSON.stringify(value ?? null));
    room -= name.length;
    const shown = room > 0 ? text.slice(0, Math.min(MAX_VALUE, room)) : '';
    room -= shown.length;
    // An argument that uses up the last of the room is left out whole and counts as cut. With 10
    // characters left, the name "query" leaves 5: a value of 4 is kept, one of 5 is not.
    isCut ||= room <= 0 || shown.length < text.length;
    if (room > 0) input[name] = shown;
  }
  return { input, isCut };
}
