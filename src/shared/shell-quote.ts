/** Reads back as exactly this path in any POSIX shell: for commands that a user is asked to run. */
export const shellQuote = (path: string): string => `'${path.replaceAll("'", `'\\''`)}'`;
