import { randomUUID } from 'node:crypto';
import { rename, rm, writeFile } from 'node:fs/promises';
import type { AppWindow } from '../../desktop/types.ts';
import type { MessageSender } from './messages.ts';

export interface SaveDialogs {
  readonly desktop?: {
    getAppWindows(): readonly { readonly contents: { readonly id: number }; readonly dialogs: SaveDialog }[];
  };
}

type SaveDialog = Pick<AppWindow['dialogs'], 'saveFile'>;

/** Asks in the window that the request came from. Nothing when the user cancels, or when that window has gone. */
export async function askWhereToSave(
  { desktop }: SaveDialogs,
  { contents }: MessageSender,
  question: { title: string; path: string },
): Promise<string | undefined> {
  const window = desktop?.getAppWindows().find((candidate) => candidate.contents.id === contents.id);
  return window?.dialogs.saveFile(question);
}

/** Writes a document of the user whole or not at all; what stood there before stays until then. */
export async function saveDocument(path: string, content: string | Uint8Array): Promise<void> {
  const unfinished = `${path}.${randomUUID()}.part`;
  try {
    await writeFile(unfinished, content, { flag: 'wx' });
    await rename(unfinished, path);
  } catch (error) {
    await rm(unfinished, { force: true });
    throw error;
  }
}
