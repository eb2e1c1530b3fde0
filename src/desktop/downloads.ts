// Files that guests save. The browser asks the user where; we decide whether it may, and tell how far it is.
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { writeUtf8FileAtomic } from '../main/files/atomic-write.ts';
import { Emitter } from '../shared/event.ts';
import type { ProtocolClient } from './protocol.ts';
import type { Download, DownloadProgress, PageContents } from './types.ts';

interface DownloadNeeds {
  client: ProtocolClient;
  headless: boolean;
  /** Where files go when nobody can be asked. */
  folder: string;
  pageOf: (frameId: string) => PageContents | undefined;
  admits: (download: Download) => boolean;
}

export async function followDownloads({ client, headless, folder, pageOf, admits }: DownloadNeeds): Promise<void> {
  const running = new Map<string, Emitter<DownloadProgress>>();
  client.on('Browser.downloadWillBegin', ({ guid, frameId, url, suggestedFilename }) => {
    const progress = new Emitter<DownloadProgress>();
    const cancel = () => void client.send('Browser.cancelDownload', { guid }).catch(() => {}); // it has ended already
    const download: Download = {
      id: guid,
      contents: pageOf(frameId),
      url,
      suggestedName: suggestedFilename,
      cancel,
      on: (_event, listener) => progress.event(listener),
    };
    if (admits(download)) running.set(guid, progress);
    else cancel();
  });
  client.on('Browser.downloadProgress', ({ guid, state, receivedBytes, totalBytes, filePath }) => {
    running.get(guid)?.fire({ state, receivedBytes, totalBytes, path: filePath });
    if (state !== 'inProgress') running.delete(guid);
  });
  await client.send('Browser.setDownloadBehavior', {
    behavior: headless ? 'allow' : 'default',
    ...(headless && { downloadPath: folder }),
    eventsEnabled: true,
  });
}

/** The browser reads it when it starts. The same file holds all that it remembers of its pages, so it is touched once. */
export async function askWhereToSave(profilePath: string): Promise<void> {
  const file = path.join(profilePath, 'Default', 'Preferences');
  const preferences = await readFile(file, 'utf8')
    .then((text) => JSON.parse(text) as { download?: { prompt_for_download?: boolean } })
    .catch(() => ({ download: undefined })); // the first start
  if (preferences.download?.prompt_for_download) return;
  const download = { ...preferences.download, prompt_for_download: true };
  await writeUtf8FileAtomic(file, JSON.stringify({ ...preferences, download }));
}
