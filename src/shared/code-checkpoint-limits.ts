// How much of earlier file states is kept, so that the user can go back to them. The window tells the user so.
const MIB = 1024 * 1024;

export const CODE_CHECKPOINT_LIMITS = Object.freeze({
  /** Turns of one conversation. */
  maxSessionTurns: 100,
  maxStorageBytes: 512 * MIB,
  maxFileBytes: 16 * MIB,
});
