const WORK_BOARD_ORIGIN = /^work-board:([1-9]\d{0,15})$/;

/** What stands for a conversation that has no title. */
export function shortSessionId(sessionId: string): string {
  return sessionId.slice(0, 8);
}

/** Names the work board item that a session was started for. */
export function workBoardOriginSessionId(itemId: number): string {
  return `work-board:${itemId}`;
}

export function parseWorkBoardOriginSessionId(value: unknown): number | null {
  const digits = typeof value === 'string' ? WORK_BOARD_ORIGIN.exec(value)?.[1] : undefined;
  const itemId = Number(digits);
  return Number.isSafeInteger(itemId) ? itemId : null;
}
