import { initialConfigTrustManifest } from './config-trust-manifest.ts';
import { initializeConfigTrust } from './config-trust.ts';
import { batchConfigTrustWrites, runTrustedConfigWrite } from './config-trust-write.ts';

/** What the start of a host asks of the trust in files: hand it to the preconditions of the home. */
export const configTrust = {
  initialManifest: initialConfigTrustManifest,
  initialize: initializeConfigTrust,
  batch: batchConfigTrustWrites,
  write: (path: string, bytes: Uint8Array, action: () => void): void =>
    runTrustedConfigWrite(path, 'add a document', bytes, action),
};
