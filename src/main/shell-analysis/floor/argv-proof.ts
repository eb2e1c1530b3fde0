// What is proven about the words of one command, and the thread that keeps a proof with the command it was made for.
import type { ShellCommandStatement } from '../syntax/command-model.ts';

export type VerifiedArgvProof =
  /** Every word is known and fits the grammar of its program. */
  | { readonly kind: 'static-complete'; readonly changesState: boolean; readonly dataOnly?: true }
  /** The command runs program text that stands in these words. */
  | { readonly kind: 'literal-evaluation'; readonly payloadIndexes: readonly number[]; readonly changesState: false }
  | { readonly kind: 'unproven' };

export const UNPROVEN_ARGV: VerifiedArgvProof = Object.freeze({ kind: 'unproven' });

/** Options that cp, mv and ln share. */
export const copyMoveFlags: readonly string[] = Object.freeze([
  '-r',
  '-R',
  '-f',
  '-i',
  '-n',
  '-v',
  '-p',
  '-P',
  '-L',
  '-H',
  '--recursive',
  '--force',
  '--verbose',
  '--no-clobber',
]);

const proofs = new WeakMap<ShellCommandStatement, VerifiedArgvProof>();

export function bindVerifiedArgvProof(command: ShellCommandStatement, proof: VerifiedArgvProof): void {
  proofs.set(command, proof);
}

export function verifiedArgvProof(command: ShellCommandStatement): VerifiedArgvProof | undefined {
  return proofs.get(command);
}
