// A terminal tab has two shells: that of the user, and one in which an agent types.
export type TerminalLane = 'manual' | 'agent';

/** One run of the shell in a lane of a tab. */
export interface TerminalSessionRef {
  tabId: string;
  lane: TerminalLane;
  terminalSessionId: string;
}

export const sameTerminalSession = (a: TerminalSessionRef, b: TerminalSessionRef): boolean =>
  a.tabId === b.tabId && a.lane === b.lane && a.terminalSessionId === b.terminalSessionId;
