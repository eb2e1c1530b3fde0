import { definedFields } from '../defined-fields.ts';
import {
  findLastEntry,
  type ImportedTriggerEntry,
  type InjectHint,
  type TranscriptEntries,
  type UserEntry,
} from '../transcript-entries.ts';

// What opens a turn. A message shows at once when it is sent; the host confirms it later with the id that editing,
// forking and returning to it need.
export function appendPendingUserEntry(
  entries: TranscriptEntries,
  text: string,
  injectHint?: InjectHint,
  resumesInterruptedTurn?: boolean,
  sendRequestId?: string,
): TranscriptEntries {
  const pending: UserEntry = {
    kind: 'user',
    text,
    createdAt: Date.now(),
    awaitingHostId: true,
    sendRequestId,
    injectHint,
    resumesInterruptedTurn: resumesInterruptedTurn ? true : undefined,
  };
  return [...entries, definedFields(pending)];
}

export interface ConfirmedMessage extends Pick<UserEntry, 'injectHint' | 'subAgentTitle'> {
  text: string;
  messageId: string;
  sendRequestId?: string;
}

/**
 * Confirms the entry of that send; a message without one, from the host, the queue or another surface, is appended.
 * Guidance travels without a request id and is known by its text.
 */
export function confirmUserEntry(entries: TranscriptEntries, message: ConfirmedMessage): TranscriptEntries {
  const { text, messageId, sendRequestId } = message;
  if (findLastEntry(entries, 'user', (entry) => entry.messageId === messageId)) return entries;

  const isItsEntry = (entry: UserEntry) =>
    entry.awaitingHostId === true &&
    entry.sendRequestId === sendRequestId &&
    (sendRequestId !== undefined || entry.text === text);
  const found = findLastEntry(entries, 'user', isItsEntry);
  if (!found)
    return [...entries, definedFields({ kind: 'user', createdAt: Date.now(), ...message, sendRequestId: undefined })];
  const confirmed = { ...found.entry, messageId, awaitingHostId: undefined, sendRequestId: undefined };
  return entries.with(found.at, definedFields(confirmed));
}

export function appendImportedTrigger(
  entries: TranscriptEntries,
  trigger: Omit<ImportedTriggerEntry, 'kind'>,
): TranscriptEntries {
  const isKnown = findLastEntry(entries, 'imported_trigger', (entry) => entry.sessionId === trigger.sessionId);
  return isKnown ? entries : [...entries, { ...trigger, kind: 'imported_trigger' }];
}
