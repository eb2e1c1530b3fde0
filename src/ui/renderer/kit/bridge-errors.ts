// Errors of main-process handlers arrive wrapped in the text of the request that failed.
const WRAPPING = /^Error invoking remote method '[^']*': Error: /;
const UNAPPROVED_SERVER = 'mcp-governance-unapproved-server';

/**
 * "Error invoking remote method 'x': Error: y" becomes "y"; other messages stay whole, and a value
 * that is no Error gives undefined.
 */
export function invokeErrorMessage(error: unknown): string | undefined {
  return error instanceof Error ? error.message.replace(WRAPPING, '') : undefined;
}

/**
 * The code must stand alone or be followed by a colon and a space, so a longer code with the same
 * beginning does not match.
 */
export function mcpGovernanceErrorCode(error: unknown): typeof UNAPPROVED_SERVER | undefined {
  const message = invokeErrorMessage(error);
  const refused = message === UNAPPROVED_SERVER || message?.startsWith(`${UNAPPROVED_SERVER}: `);
  return refused ? UNAPPROVED_SERVER : undefined;
}

/**
 * Expects a message already unwrapped, as the code is looked for at the very start. The 2 skips
 * the colon and space.
 */
export function stripMcpGovernancePrefix(message: string): string {
  if (message === UNAPPROVED_SERVER) return '';
  return message.startsWith(`${UNAPPROVED_SERVER}: `) ? message.slice(UNAPPROVED_SERVER.length + 2) : message;
}
