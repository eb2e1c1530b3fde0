/*
 * Lets the user pick a JSON file, checks it and saves its messages as a new main session. Nothing
 * is written before the whole file has been validated, and the chat that is open stays where it
 * is: the caller only gets the new id.
 */
import { open } from 'node:fs/promises';
import { type Refusal, refusal } from '../../conversation/chat-service/contracts.ts';
import { createSessionId } from '../../sessions/session-folders.ts';
import { appWindowOf, type ChatDomainContext, type WindowContents } from './chat-context.ts';
import { validateChatImportFile } from './chat-import-file.ts';

/**
 * 64 MiB, or 67,108,864 bytes; a file of exactly this size still passes.
 */
const MAX_FILE_BYTES = 64 * 1024 * 1024;

/** The user chooses an exported conversation, which becomes a new one here. */
export async function importConversation(context: ChatDomainContext, contents: WindowContents) {
  const dialogs = appWindowOf(context, contents)?.dialogs;
  // Without a window or a choice the list is empty, so both end as canceled.
  const [path] = (await dialogs?.openFiles({ filters: [{ name: 'JSON', extensions: ['json'] }] })) ?? [];
  if (path === undefined) return { ok: false, error: 'canceled', canceled: true } as const;
  const file = await readJsonFile(path);
  if (!file.ok) return file;
  const validated = validateChatImportFile(file.value);
  if (!validated.ok) return refusal(validated.error);

  // A fresh id keeps an import from overwriting a session, and importing the same file twice gives
  // two.
  const sessionId = createSessionId();
  const { sessions } = context.memoryManager;
  await sessions.saveSession(sessionId, validated.messages);
  await sessions.saveSessionMetadata(sessionId, { sessionKind: 'main' });
  return { ok: true, sessionId } as const;
}

async function readJsonFile(path: string): Promise<{ ok: true; value: unknown } | Refusal> {
  try {
    // The handle is closed on each way out, the early return and a parse error included.
    await using file = await open(path);
    const { size } = await file.stat();
    if (size > MAX_FILE_BYTES) return refusal('content-too-large');
    return { ok: true, value: JSON.parse(await file.readFile('utf8')) as unknown };
  } catch {
    return refusal('invalid-file-shape'); // it is gone, not to be read, or no JSON
  }
}
