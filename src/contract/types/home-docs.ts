// Channels of the documents of the home folder.
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

/** A new packaged version that lies beside a document which the user has edited. */
export interface HomeDocUpgradeMarker {
  markerPath: string;
  sourcePath: string;
  markerDisplayPath: string;
  sourceDisplayPath: string;
  /** It can be applied here. */
  actionable: boolean;
}

export interface HomeDocsOverview {
  agentsDisplayPath: string;
  customDisplayPath: string;
  markers: HomeDocUpgradeMarker[];
  /** A merge that waits for the user's word. */
  mergedContent: string | null;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.homeDocs.upgradeMarkersList]: { args: []; answer: HomeDocsOverview };
    /** The new version, and the document as it is now. */
    [CHANNELS.homeDocs.markerRead]: {
      args: [markerPath: string];
      answer: IpcResult<{ content: string; live: string }>;
    };
    [CHANNELS.homeDocs.packagedApply]: { args: [markerPath: string]; answer: IpcResult<{ movedToCustom: boolean }> };
    [CHANNELS.homeDocs.markerKeepMine]: { args: [markerPath: string]; answer: IpcResult };
    [CHANNELS.homeDocs.customGet]: { args: []; answer: string };
    [CHANNELS.homeDocs.customUpdate]: { args: [content: string]; answer: IpcResult };
    [CHANNELS.homeDocs.mergeRun]: {
      args: [markerPath?: string];
      answer: IpcResult<{ content: string; mergedAt: string; sources: { label: string; chars: number }[] }>;
    };
    /** Written only while the document still is what the window shows. */
    [CHANNELS.homeDocs.mergeApply]: { args: [expected: string]; answer: IpcResult };
    [CHANNELS.homeDocs.mergeDiscard]: { args: []; answer: IpcResult };
  }
}
