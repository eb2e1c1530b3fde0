// What the main process, the bridge and the window say to each other about terminals.
import { isRecord } from './is-record.ts';

const among =
  <T extends string>(values: readonly T[]) =>
  (value: unknown): value is T =>
    (values as readonly unknown[]).includes(value);

/** A terminal tab has two shells: that of the user, and one in which an agent types. */
export type TerminalLane = 'manual' | 'agent';
export const isTerminalLane = among<TerminalLane>(['manual', 'agent']);

/** Where the window shows a terminal of the user. */
export type TerminalPurpose = 'workspace' | 'side-panel';
export const isTerminalPurpose = among<TerminalPurpose>(['workspace', 'side-panel']);

export type TerminalControlAction = 'get' | 'take-over' | 'stop' | 'hand-back';
export const isTerminalControlAction = among<TerminalControlAction>(['get', 'take-over', 'stop', 'hand-back']);

export const CONTROL_MODES = ['available', 'agent', 'taken-over'] as const;
export const AGENT_INPUTS = ['supported', 'powershell', 'unsupported'] as const;
/** Whether an agent can type into the shell of a terminal. */
export type AgentInput = (typeof AGENT_INPUTS)[number];
const isControlMode = among(CONTROL_MODES);
const isAgentInput = among(AGENT_INPUTS);

/** One run of the shell in a lane of a tab. */
export interface TerminalSessionRef {
  tabId: string;
  lane: TerminalLane;
  terminalSessionId: string;
}

/** Who may type into a terminal of the user right now. */
export interface TerminalControlState {
  mode: (typeof CONTROL_MODES)[number];
  generation: number;
  agentInput: AgentInput;
  /** Of the agent, while it holds the terminal. */
  command?: string;
  /** The command is entered, or about to be. */
  typed?: boolean;
}

export interface TerminalSessionInfo extends TerminalSessionRef {
  substrate: 'host' | 'asrt';
  initialCwd: string;
  currentCwd: string | null;
  cwdSource: 'unavailable' | 'shell';
  shellIntegration: boolean;
  integrationUnavailableReason?: 'unsupported-shell' | 'missing-home' | 'custom-launch' | 'setup-failed';
  sandboxGeneration?: string;
}

export interface TerminalSpawnRequest {
  tabId: string;
  lane: TerminalLane;
  /** A terminal of the user says where it is shown; one of an agent is shown nowhere. */
  purpose?: TerminalPurpose;
  cwd?: string;
  cols?: number;
  rows?: number;
}

export type TerminalSpawnResult =
  | { ok: true; tabId: string; replayed: boolean; session: TerminalSessionInfo; blockMarkerToken: string }
  | { ok: false; reason: TerminalSpawnRefusal; message: string };
export type TerminalSpawnRefusal =
  | 'bad-request'
  | 'no-terminal'
  | 'too-many-terminals'
  | 'still-closing'
  | 'not-shell-contained'
  | 'spawn-failed';

export type TerminalDataEvent = TerminalSessionRef & { chunk: string };
export type TerminalExitEvent = TerminalSessionRef & { exitCode: number; signal?: number };
export type TerminalControlEvent = TerminalSessionRef & { control: TerminalControlState };

/** One command of a terminal, without what it wrote. */
export interface TerminalBlockRow {
  id: number;
  command: string;
  cwd: string | null;
  exitCode: number | null;
  startedAt: number;
  endedAt: number | null;
  status: 'running' | 'done';
  /** Told by the shell, or guessed from what the user typed. */
  source: 'osc133' | 'heuristic';
  outputChars: number;
  truncated: boolean;
}
export type TerminalBlock = TerminalBlockRow & { output: string };

export const terminalLaneKey = ({ tabId, lane }: Pick<TerminalSessionRef, 'tabId' | 'lane'>): string =>
  `${tabId}/${lane}`;

export const sameTerminalSession = (a: TerminalSessionRef, b: TerminalSessionRef): boolean =>
  a.tabId === b.tabId && a.lane === b.lane && a.terminalSessionId === b.terminalSessionId;

const isFilledText = (value: unknown): value is string => typeof value === 'string' && value !== '';

export function parseTerminalSessionRef(value: unknown): TerminalSessionRef | undefined {
  if (!isRecord(value)) return undefined;
  const { tabId, lane, terminalSessionId } = value;
  return isFilledText(tabId) && isTerminalLane(lane) && isFilledText(terminalSessionId)
    ? { tabId, lane, terminalSessionId }
    : undefined;
}

export const isTerminalSessionRef = (value: unknown): value is TerminalSessionRef =>
  parseTerminalSessionRef(value) !== undefined;

export function parseTerminalDataEvent(value: unknown): TerminalDataEvent | undefined {
  const ref = parseTerminalSessionRef(value);
  const { chunk } = value as { chunk?: unknown };
  return ref && typeof chunk === 'string' ? { ...ref, chunk } : undefined;
}

export function parseTerminalExitEvent(value: unknown): TerminalExitEvent | undefined {
  const ref = parseTerminalSessionRef(value);
  if (!ref) return undefined;
  const { exitCode, signal } = value as { exitCode?: unknown; signal?: unknown };
  if (!Number.isInteger(exitCode) || (signal !== undefined && !Number.isInteger(signal))) return undefined;
  return { ...ref, exitCode: exitCode as number, ...(signal !== undefined && { signal: signal as number }) };
}

export function parseTerminalControlEvent(value: unknown): TerminalControlEvent | undefined {
  const ref = parseTerminalSessionRef(value);
  const { control } = (ref ? value : {}) as { control?: unknown };
  if (!ref || !isRecord(control)) return undefined;
  const { mode, generation, agentInput, command, typed } = control;
  if (!isControlMode(mode) || !Number.isInteger(generation) || !isAgentInput(agentInput)) return undefined;
  if (command !== undefined && typeof command !== 'string') return undefined;
  if (typed !== undefined && typeof typed !== 'boolean') return undefined;
  const state: TerminalControlState = { mode, generation: generation as number, agentInput };
  if (command !== undefined) state.command = command;
  if (typed !== undefined) state.typed = typed;
  return { ...ref, control: state };
}

// The mark in the output where a command begins. What runs in the terminal can write such a mark too, but does not know
// the token that only the window was given.
export const BLOCK_ID_KEY = 'qor_block=';
export const VIEW_TOKEN_KEY = 'qor_view=';

export const blockStartPayload = (blockId: number, viewToken: string): string =>
  `133;C;${BLOCK_ID_KEY}${blockId};${VIEW_TOKEN_KEY}${viewToken}`;

/** `payload` without its leading "133;", as terminal emulators hand it out. */
export function readBlockStart(payload: string, viewToken: string): number | undefined {
  const [letter, id, token] = payload.split(';');
  if (letter !== 'C' || token !== VIEW_TOKEN_KEY + viewToken || !id?.startsWith(BLOCK_ID_KEY)) return undefined;
  const blockId = Number(id.slice(BLOCK_ID_KEY.length));
  return Number.isSafeInteger(blockId) && blockId > 0 ? blockId : undefined;
}
