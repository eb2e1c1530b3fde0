import type { PERMISSIONS } from '../../shared/ipc-channels.ts';
import type { IpcResult } from '../ipc-result.ts';
import type { GestureProof } from './chat.ts';

// Channels of permissions, sandbox and approvals.

/** Why something in the home folder does not count until the user has decided. */
export type HomeTrustReason =
  | 'new'
  | 'changed'
  | 'link'
  | 'unreadable'
  | 'foreign-owner'
  | 'foreign-access'
  | 'home-refused'
  | 'home-recovery';

export interface HomeTrustRow {
  readonly key: string;
  readonly path: string;
  readonly kind: 'file' | 'entry';
  readonly hash?: string;
  readonly reason: HomeTrustReason;
  readonly approvable: boolean;
  /** What it would be allowed to do, in one line. */
  readonly summary?: string;
}

export interface HomeTrustReview {
  /** Decisions name it: they hold for what was shown. */
  readonly snapshotId: string;
  readonly state?: 'fresh' | 'bootstrapped:false' | 'bootstrapped:true';
  readonly unavailable?: 'permissions' | 'recovery';
  /** What the user must move aside before a restart can repair the home. */
  readonly configurationFolder?: string;
  readonly rows: readonly HomeTrustRow[];
  readonly approveAllOffered: boolean;
  readonly pendingAtBoot: boolean;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [PERMISSIONS.homeTrustReview]: { args: []; answer: IpcResult<HomeTrustReview> };
    /** Without keys: everything that the review showed. */
    [PERMISSIONS.homeTrustApprove]: {
      args: [request: { snapshotId: string; keys?: readonly string[]; intent: GestureProof }];
      answer: IpcResult<{ approved: number }>;
    };
    [PERMISSIONS.homeTrustRemove]: {
      args: [request: { snapshotId: string; key: string; intent: GestureProof }];
      answer: IpcResult;
    };
  }
}
