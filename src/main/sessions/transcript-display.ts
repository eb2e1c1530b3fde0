/*
 * Turns a stored row into the message that a view may show. projectTranscriptMessage gathers the
 * fields common to all roles, adds those of the role, and lets definedFields drop whatever came
 * out undefined. The small helpers below it each judge one part of the margin and answer undefined
 * for what does not hold. Text of programs loses its terminal codes, and tool results and tool
 * inputs are masked as well.
 */
import { stripVTControlCharacters } from 'node:util';
import type { AssistantMessage, ChatMessage, ChatMessageMeta, ToolDisplay } from '../../shared/chat-message.ts';
import { definedFields } from '../../shared/defined-fields.ts';
import { displaySafeLabel } from '../../shared/display-safe-text.ts';
import { maskTexts } from '../../shared/dlp/mask-texts.ts';
import { isPiiRedactionEnabled, maskSensitiveData } from '../../shared/dlp/personal-data.ts';
import { isRecord } from '../../shared/is-record.ts';
import { stagedOriginForSource } from '../../shared/staged-origins.ts';
import type { TranscriptDisplayMessage } from '../../shared/transcript-display-message.ts';
import { userContentText } from '../conversation/history/token-estimate.ts';

// What leaves the host of a conversation's rows: to windows, to other devices, to the view of a sub-agent. Rows come from
// files, so nothing about their margins is certain: what does not hold is left out.
export function projectTranscriptMessage(row: ChatMessage, index: number): TranscriptDisplayMessage {
  // A margin that is no record, such as a plain string, is read as an empty one, so the row itself
  // is still shown.
  const meta: Record<string, unknown> = isRecord(row.meta) ? row.meta : {};
  // Worked out first because interruptedBy depends on it: a cause without an interruption is
  // dropped.
  const interrupted = flag(meta['interrupted']);
  const common = {
    index,
    role: row.role,
    content: contentOf(row),
    messageId: text(meta['messageId']),
    createdAt: Number.isFinite(meta['createdAt']) ? (meta['createdAt'] as number) : undefined,
    displayText: text(meta['displayText']),
    importedTrigger: importedTriggerOf(meta['importedTrigger']),
    toolDisplay: toolDisplayOf(meta['toolDisplay']),
    turnSummary: meta['turnSummary'] as ChatMessageMeta['turnSummary'],
    checkpointMeta: meta['checkpointMeta'] as ChatMessageMeta['checkpointMeta'],
    subAgentReport: meta['subAgentReport'] as ChatMessageMeta['subAgentReport'],
    systemNotice: systemNoticeOf(meta['systemNotice']),
    interrupted,
    resumesInterruptedTurn: flag(meta['resumesInterruptedTurn']),
    interruptedBy: interrupted && meta['interruptedBy'] === 'host-exit' ? ('host-exit' as const) : undefined,
  };
  switch (row.role) {
    case 'user':
      return definedFields(common);
    case 'assistant':
      return definedFields({
        ...common,
        thought: row.thought === undefined ? undefined : cleaned(row.thought),
        toolCalls: row.toolCalls?.map(shownToolCall),
      });
    case 'tool_result':
      return definedFields({
        ...common,
        toolUseId: row.toolUseId,
        toolName: row.toolName === undefined ? undefined : displaySafeLabel(row.toolName),
        isError: row.isError,
        permissionReview: permissionReviewOf(meta['permissionReview']),
      });
  }
}

const text = (value: unknown) => (typeof value === 'string' ? value : undefined);
/**
 * Only a real true counts. False, 1 and "true" become undefined, so the field is absent from the
 * result and never false.
 */
const flag = (value: unknown): true | undefined => (value === true ? true : undefined);

function contentOf(row: ChatMessage): string {
  switch (row.role) {
    case 'user':
      return userContentText(row.content);
    case 'assistant':
      return cleaned(row.content);
    case 'tool_result':
      return maskedForUser(cleaned(row.content)); // the other way round, a colour code inside a secret would hide it
  }
}

/**
 * All control characters except tab, line feed and carriage return, which give the text its
 * layout. The subtraction inside the class needs the v flag.
 */
const CONTROL_CHARACTERS = /[[\p{Cc}]--[\t\n\r]]/gv;

/** Output of programs carries colours and other commands to a terminal. */
function cleaned(content: string): string {
  // Whole sequences go first. Were the bare escape character removed before them, the rest of a
  // colour code, such as "[31m", would stay behind as visible text.
  return stripVTControlCharacters(content).replace(CONTROL_CHARACTERS, '');
}

/**
 * The policy is asked at each call, so a change of it shows in the next projection without a
 * restart.
 */
const maskedForUser = (content: string) => maskSensitiveData(content, { pii: isPiiRedactionEnabled() }).masked;

function shownToolCall(call: NonNullable<AssistantMessage['toolCalls']>[number]) {
  // The call is copied and its id kept, because results refer to their call by it.
  return { ...call, name: displaySafeLabel(call.name), input: maskTexts(call.input, maskedForUser) };
}

/**
 * All or nothing: one wrong field rejects the trigger, as a view could not make sense of half of
 * it. The result is built from the named fields, so extra ones in the file do not get through.
 */
function importedTriggerOf(value: unknown): TranscriptDisplayMessage['importedTrigger'] {
  if (!isRecord(value)) return undefined;
  const { sessionId, source, prompt, summary, toolCallCount, importedAt } = value;
  const texts = [sessionId, source, prompt, summary, importedAt];
  // The source must also belong to a known staged origin; being a string is not enough.
  if (!texts.every((part) => typeof part === 'string') || !stagedOriginForSource(source as string)) return undefined;
  // Zero calls are fine; -1 and 2.5 are not.
  if (!Number.isInteger(toolCallCount) || (toolCallCount as number) < 0) return undefined;
  return {
    sessionId,
    source,
    prompt,
    summary,
    toolCallCount,
    importedAt,
  } as TranscriptDisplayMessage['importedTrigger'];
}

/**
 * Unlike a trigger, each hint is judged by itself. From a durationMs of -1, a cancelled of true
 * and an unknown x, only cancelled remains.
 */
function toolDisplayOf(value: unknown): ToolDisplay | undefined {
  if (!isRecord(value)) return undefined;
  const { durationMs } = value;
  return definedFields({
    cancelled: flag(value['cancelled']),
    durationMs: Number.isFinite(durationMs) && (durationMs as number) >= 0 ? (durationMs as number) : undefined,
    source: text(value['source']),
    category: text(value['category']),
    pluginId: text(value['pluginId']),
    mcpServerId: text(value['mcpServerId']),
    uiPayload: value['uiPayload'],
  });
}

/** The code of a notice, such as "stream-error"; views have a title for those they know. */
function systemNoticeOf(value: unknown): string | undefined {
  // One to 64 characters, lower-case letters and hyphens, starting with a letter. "stream-error"
  // passes; a sentence fails at its capitals, spaces or dots, so free text from a file cannot pose
  // as a notice of the host.
  return typeof value === 'string' && /^[a-z][a-z-]{0,63}$/.test(value) ? value : undefined;
}

/**
 * Typed as sets of unknown so that has() accepts a raw value from a file without a cast.
 */
const REVIEW_STATUSES = new Set<unknown>(['reviewing', 'needs_approval', 'auto_approved', 'failed']);
const VERDICT_LEVELS = new Set<unknown>(['low', 'medium', 'high']);

function permissionReviewOf(value: unknown): TranscriptDisplayMessage['permissionReview'] {
  if (!isRecord(value) || !REVIEW_STATUSES.has(value['status'])) return undefined;
  // The cast merely gives the fields their names. The status was checked above, and the other two
  // are checked below.
  const { status, verdictLevel, reason } = value as unknown as NonNullable<
    TranscriptDisplayMessage['permissionReview']
  >;
  return definedFields({
    status,
    verdictLevel: VERDICT_LEVELS.has(verdictLevel) ? verdictLevel : undefined,
    reason: typeof reason === 'string' ? maskSensitiveData(reason).masked : undefined,
  });
}
