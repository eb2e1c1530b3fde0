// Channels of attachments. A path that a page names is good only when this window picked, dropped or saved that file.
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

export interface AttachableFile {
  path: string;
  name: string;
  ext: string;
  bytes: number;
  isImage: boolean;
}

export interface AttachedImage {
  dataUrl: string;
  mimeType: string;
  width: number;
  height: number;
  bytes: number;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    /**
     * Picking can succeed in part: `files` and `rejected` stand side by side, so a caller reads
     * both even when `canceled` is false.
     */
    [CHANNELS.attach.openFile]: {
      args: [];
      answer: { canceled: boolean; files: AttachableFile[]; rejected: string[] };
    };
    [CHANNELS.attach.readImage]: { args: [path: string]; answer: IpcResult<AttachedImage> };
    /**
     * The picture comes in as base64 and has no path yet; the answer adds the `path`, which is
     * what discardClipboardImage takes.
     */
    [CHANNELS.attach.saveClipboardImage]: {
      args: [image: { base64: string }];
      answer: IpcResult<AttachedImage & { path: string }>;
    };
    [CHANNELS.attach.discardClipboardImage]: { args: [path: string]; answer: IpcResult };
    [CHANNELS.attach.openExternal]: { args: [path: string]; answer: IpcResult };
    /**
     * First half of a drop: the paths go in and a token comes out, not the files. Passing that
     * token to redeemDrop yields the AttachableFile records.
     */
    [CHANNELS.attach.registerDrop]: {
      args: [paths: string[]];
      answer: IpcResult<{ token: string; rejected?: string[] }, { rejected: string[] }>;
    };
    [CHANNELS.attach.redeemDrop]: { args: [token: string]; answer: IpcResult<{ files: AttachableFile[] }> };
  }
}
