const MIB = 1024 * 1024;

export interface TransferLimits {
  readonly maxEntries: number;
  readonly maxPayloadBytes: number;
  /** Names in the path of one member. */
  readonly maxDepth: number;
  readonly maxRelativePathBytes: number;
  /** What is written at once. Before each of these the destination is proven to be ours still. */
  readonly bufferBytes: number;
  readonly maxArchiveInputBytes: number;
  readonly maxDecodedArchiveBytes: number;
  readonly maxArchiveMetaEntryBytes: number;
}

/** For copies and for archives. */
export const TRANSFER_LIMITS: TransferLimits = Object.freeze({
  maxEntries: 20_000,
  maxPayloadBytes: 2_048 * MIB,
  maxDepth: 64,
  maxRelativePathBytes: 4_096,
  bufferBytes: MIB,
  maxArchiveInputBytes: 2_048 * MIB,
  maxDecodedArchiveBytes: 2_304 * MIB,
  maxArchiveMetaEntryBytes: MIB,
});
