import type { IpcFailure } from '../../../contract/ipc-result.ts';
import { scrubDiagnosticSecrets } from '../../../shared/dlp/diagnostics.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import type { Ipc } from '../../ipc/handle.ts';
import { createLogger } from '../../logging/logger.ts';
import {
  approveConfigTrustReview,
  ConfigTrustReviewError,
  listConfigTrustReview,
  removeConfigTrustReviewItem,
} from './config-trust-review.ts';

const log = createLogger('config-trust');

/** The review of the home's content, as the settings window asks for it. Part of the permissions domain. */
export function registerConfigTrustIpc({ handle }: Pick<Ipc, 'handle'>): void {
  handle(PERMISSIONS.homeTrustReview, {}, () =>
    answer(() => {
      const review = listConfigTrustReview(scrubDiagnosticSecrets);
      if (!review) throw new ConfigTrustReviewError('unavailable', 'The Qor folder has not been looked at yet.');
      return review;
    }),
  );
  handle(PERMISSIONS.homeTrustApprove, { intent: 'payload', auditIntent: true }, (_sender, { snapshotId, keys }) =>
    answer(() => ({ approved: approveConfigTrustReview(snapshotId, keys) })),
  );
  handle(PERMISSIONS.homeTrustRemove, { intent: 'payload', auditIntent: true }, (_sender, { snapshotId, key }) =>
    answer(() => {
      removeConfigTrustReviewItem(snapshotId, key);
      return {};
    }),
  );
}

function answer<T extends object>(work: () => T): ({ ok: true } & T) | IpcFailure {
  try {
    return { ok: true, ...work() };
  } catch (error) {
    if (error instanceof ConfigTrustReviewError) return { ok: false, error: error.code, message: error.message };
    log.error({ err: error }, 'the review of the home folder failed');
    return { ok: false, error: 'home-trust-failed' };
  }
}
