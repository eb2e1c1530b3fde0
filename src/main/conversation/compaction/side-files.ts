import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { writeUtf8FileAtomic } from '../../files/atomic-write.ts';
import { isSafeSessionId, type SessionFolders } from '../../sessions/session-folders.ts';
import { invalidSession } from '../../sessions/transcripts.ts';
import { rowText } from './history-rows.ts';

export interface SideFilesOptions {
  sessionId: string;
  folders: Pick<SessionFolders, 'ensureSessionFolder'>;
  compactNum: number;
}

// The whole text of what a compaction shortens or leaves out of its summary. The files are written together once the
// compaction has succeeded: one that fails is tried again, and would leave another copy each time.
export class SideFiles {
  readonly #folder: string;
  readonly #prefix: string;
  readonly #texts = new Map<string, string>();

  constructor({ sessionId, folders, compactNum }: SideFilesOptions) {
    if (!isSafeSessionId(sessionId)) throw invalidSession('compactHistory', sessionId);
    this.#folder = join(folders.ensureSessionFolder(sessionId), 'truncated');
    this.#prefix = `compact-${compactNum}`;
  }

  /** Present when there is something in it. */
  get folder(): string | undefined {
    return this.#texts.size > 0 ? this.#folder : undefined;
  }

  pathFor(label: string): string {
    return join(this.#folder, `${this.#prefix}-${label}-${Date.now()}-${randomUUID().slice(0, 8)}.txt`);
  }

  add(path: string, text: string): void {
    this.#texts.set(path, text);
  }

  addRows(label: 'precompact-drop' | 'forced-drop', rows: readonly ChatMessage[]): void {
    if (rows.length > 0)
      this.add(this.pathFor(label), rows.map((row) => `[${row.role}]\n${fullText(row)}`).join('\n\n'));
  }

  async write(): Promise<void> {
    for (const [path, text] of this.#texts) await writeUtf8FileAtomic(path, text);
  }
}

export function fullText(row: ChatMessage): string {
  const calls = row.role === 'assistant' ? (row.toolCalls ?? []) : [];
  return [rowText(row), ...calls.map(({ name, input }) => `${name} ${JSON.stringify(input, null, 2)}`)]
    .join('\n')
    .trim();
}
