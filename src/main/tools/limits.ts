// How much the tools that work on files read, keep and answer. One place, as some of these depend on each other.
export const TOOL_LIMITS = Object.freeze({
  /** Larger files are not edited, and their earlier text is not kept for a comparison. */
  maxEditBytes: 2_000_000,
  /** The transcript holds the texts of smaller writes itself. */
  inlineDiffBytes: 16 * 1024,

  readLines: { default: 1_000, max: 5_000 },
  /** More of one line is shown only when nothing else is. */
  maxLineChars: 2_000,

  /** Entries that one walk through folders looks at. */
  maxVisitedEntries: 20_000,
  listDepth: { default: 2, max: 10 },
  listEntries: { default: 200, max: 1_000 },
  globDepth: 24,
  globScannedFiles: 20_000,
  globMatches: { default: 200, max: 1_000 },

  grepResults: { default: 100, max: 1_000 },
  grepContextLines: 20,
  grepColumns: 300,
  grepRecordChars: 64 * 1024,
  grepErrorChars: 4 * 1024,
});
