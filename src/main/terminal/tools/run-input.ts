/*
 * Turns the raw arguments of terminal_run into a checked RunInput, or throws a RunRefusal whose
 * text names the first fault. The tool parses both when it asks for approval and when it runs.
 */
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { checkAgentCommandLine } from '../command-line/check-command-line.ts';
import { REFUSALS } from '../command-line/refusals.ts';

export const DEFAULT_WAIT_SECONDS = TOOL_TIMEOUT_POLICY.terminalRunWaitDefaultMs / 1000;
export const MAX_WAIT_SECONDS = TOOL_TIMEOUT_POLICY.terminalRunWaitMaxMs / 1000;

export interface RunInput {
  readonly command: string;
  readonly tabId?: string;
  readonly waitMs: number;
}

/** Nothing was typed; the text tells the model why. */
export class RunRefusal extends Error {}

export function parseRunInput(input: unknown): RunInput {
  // Input that is not an object is treated as empty and so fails at the missing command.
  const { command, tabId, waitSeconds = DEFAULT_WAIT_SECONDS, ...others } = isRecord(input) ? input : {};
  const [unknown] = Object.keys(others);
  if (unknown !== undefined) throw new RunRefusal(`unknown argument ${JSON.stringify(unknown)}`);
  if (typeof command !== 'string') throw new RunRefusal('command must be a string');
  const refusal = checkAgentCommandLine(command);
  if (refusal) throw new RunRefusal(REFUSALS[refusal]);
  if (tabId !== undefined && typeof tabId !== 'string') throw new RunRefusal('tabId must be a string');
  const seconds = waitSeconds as number;
  // The cast above proves nothing; this test does, as isInteger also rejects strings, null, NaN
  // and 1.5. Zero is allowed.
  if (!Number.isInteger(seconds) || seconds < 0 || seconds > MAX_WAIT_SECONDS) {
    throw new RunRefusal(`waitSeconds must be an integer from 0 to ${MAX_WAIT_SECONDS}`);
  }
  // An absent tabId is left out altogether, and 5 seconds become 5000 ms.
  return { command, ...(tabId !== undefined && { tabId }), waitMs: seconds * 1000 };
}
