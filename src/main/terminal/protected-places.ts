import { type BigIntStats, lstatSync } from 'node:fs';
import type { FilesystemPolicy } from '../sandbox/contracts.ts';

// A shell that lives for long keeps the view of the files that its sandbox was made with. What the policy protects by its
// place is no longer protected there once something else stands in that place.

interface Identity {
  readonly dev: bigint;
  readonly ino: bigint;
  readonly kind: bigint;
}

const KIND_BITS = 0o170000n;

function identityOf(path: string): Identity | undefined {
  const status: BigIntStats | undefined = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  return status && { dev: status.dev, ino: status.ino, kind: status.mode & KIND_BITS };
}

/** Answers whether something that the terminal's sandbox protects was replaced since, or has come into being. */
export function createGitPolicyChangedCheck({ denyWrite }: FilesystemPolicy): () => boolean {
  const paths = denyWrite.map((entry) => (typeof entry === 'string' ? entry : entry.path));
  const snapshot = new Map(paths.map((path) => [path, identityOf(path)]));
  return () =>
    [...snapshot].some(([path, before]) => {
      const now = identityOf(path);
      return now !== undefined && (now.dev !== before?.dev || now.ino !== before.ino || now.kind !== before.kind);
    });
}
