/*
 * Writes one known row into the audit of an empty home through the ordinary logger, then lets
 * verifyPermissionAudit read it back and returns the proof of that single file. The home and its
 * key file are identified before the write and compared with fresh readings after the
 * verification, so the report speaks of one home throughout. The clock is asked once, and that
 * instant dates the row, the logger, the verification and the report.
 */
import { readdirSync } from 'node:fs';
import { AuditLogger } from '../permissions/audit/audit-logger.ts';
import { ensureAuditSecret, type PermissionAuditEntry } from '../permissions/audit/hmac-chain.ts';
import { createNodeSecretEncryption } from '../secrets/external-key.ts';
import { createHostSecretStore } from '../secrets/host-secret-store.ts';
import {
  type AuditAuthority,
  assertProtectedKeyFile,
  auditAuthority,
  homeIdentity,
  isSameIdentity,
  isSamePlace,
} from './audit-authority.ts';
import { isProofChallenge } from './audit-proof-arguments.ts';
import type { AuditFileProof } from './verify-audit-file.ts';
import { verifyPermissionAudit } from './verify-permission-audit.ts';

export interface SelfTestReport {
  schema: 'qor-permission-audit-self-test/v1';
  challenge: string;
  createdAt: string;
  file: AuditFileProof;
}

/** Shows on a fresh home that this build writes an audit which its own proof accepts. */
export async function createPermissionAuditSelfTest(
  challenge: string,
  clock: () => Date = () => new Date(),
): Promise<SelfTestReport> {
  if (!isProofChallenge(challenge)) throw new Error('permission audit self-test challenge is invalid');
  const authority = auditAuthority();
  const home = homeIdentity(authority);
  const key = assertProtectedKeyFile(authority.keyFile);
  // The count of one row below means something only if nothing was there before. Hidden entries
  // are listed too, so a single dot file is enough to refuse.
  if (readdirSync(authority.home).length > 0) throw new Error('permission audit self-test requires a fresh QOR_HOME');

  const instant = clock();
  await writeKnownRow(authority, challenge, instant);
  const { files } = await verifyPermissionAudit(challenge, () => instant);
  const [file] = files;
  // With no file at all, the first element is undefined and ends here as well, as does a second
  // file or a second row.
  if (!file || files.length !== 1 || file.entries !== 1) {
    throw new Error('permission audit self-test did not create exactly one row');
  }
  if (!isSamePlace(home, homeIdentity(authority)) || !isSameIdentity(key, assertProtectedKeyFile(authority.keyFile))) {
    throw new Error('permission audit self-test authority changed');
  }
  return { schema: 'qor-permission-audit-self-test/v1', challenge, createdAt: instant.toISOString(), file };
}

async function writeKnownRow(authority: AuditAuthority, challenge: string, instant: Date): Promise<void> {
  const store = await createHostSecretStore(createNodeSecretEncryption(authority.keyFile), authority.secrets);
  const logger = new AuditLogger(authority.audit, { now: () => instant.getTime() });
  // The chain is set up before the row is appended. The close is awaited even if either step
  // throws, so the logger is done with the file before the verification opens it.
  try {
    await logger.setupPermissionAuditChain(ensureAuditSecret(store), store);
    await logger.appendPermissionAuditEntry(knownRow(challenge, instant));
  } finally {
    await logger.close();
  }
}

/**
 * The challenge ties the row to this run: for a challenge C, the auditId and both toolUseId fields
 * read self-test-C, while the grant carries C itself.
 */
function knownRow(challenge: string, instant: Date): PermissionAuditEntry {
  const toolUseId = `self-test-${challenge}`;
  return {
    decision: 'allow',
    auditId: toolUseId,
    ts: instant.toISOString(),
    trustOrigin: 'user-keyboard',
    toolUseId,
    workloadBrokerCorrelation: {
      version: 'qor-workload-correlation/v1',
      kind: 'tool-invocation',
      toolUseId,
      toolName: 'read_file',
      operation: 'file.read',
      grant: { identity: challenge, effectDigest: challenge, action: 'builtin-tool', planIdentity: null },
    },
    tool: 'read_file',
    source: 'builtin',
    category: 'read',
    directory: '/packaged-self-test',
    directoryAllowed: true,
  };
}
