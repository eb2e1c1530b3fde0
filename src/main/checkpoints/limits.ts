import { CODE_CHECKPOINT_LIMITS } from '../../shared/code-checkpoint-limits.ts';

const MIB = 1024 * 1024;

/** Those that the window shows to the user are shared with it. */
export const CHECKPOINT_LIMITS = Object.freeze({
  ...CODE_CHECKPOINT_LIMITS,
  maxTurns: 1_000,
  /** Damaged ledgers that were set aside, with the file contents that they name. */
  maxQuarantineBytes: 64 * MIB,
});
