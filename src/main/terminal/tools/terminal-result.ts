/*
 * Shapes what the terminal tools hand to the model. The helpers choose fields from records, blocks
 * and disclosures, and terminalResult turns the finished payload into fenced text.
 */
import { createHash } from 'node:crypto';
import { t } from '../../../i18n/runtime.ts';
import { neutralizeFenceClose } from '../../../shared/fence-text.ts';
import type { TerminalBlock } from '../../../shared/terminal-session.ts';
import type { ToolExecutionResult } from '../../tool-execution/contracts.ts';
import type { HostDisclosure } from '../host-control.ts';
import type { TerminalRecord } from '../terminal-record.ts';

/**
 * Opening, closing and the neutralizing below must use the same tag, or printed text could end the
 * fence early.
 */
const TAG = 'terminal-output';
const TERMINAL_OUTPUT_FENCE_OPEN = `<${TAG} trust="untrusted">`;

export const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex');

/** What programs print may speak to the model as if it were the user, so all of it stands in a fence. */
export function terminalResult(payload: object, isError = false): ToolExecutionResult {
  // Done on the whole JSON, so commands, directories and error texts are covered as well as
  // output.
  const text = neutralizeFenceClose(JSON.stringify(payload), TAG);
  return {
    output: [TERMINAL_OUTPUT_FENCE_OPEN, t('be_terminalRead.untrusted'), text, `</${TAG}>`].join('\n'),
    isError,
  };
}

export function sandboxNoticeOf({ parts: { hostNotices = [] } }: TerminalRecord, found?: string) {
  // A new array, so the finding does not stay in the record's own notices.
  const notices = found === undefined ? hostNotices : [...hostNotices, found];
  return notices.length > 0 ? { sandboxNotice: notices.join('\n') } : {};
}

export const describeTerminal = (record: TerminalRecord) => {
  const { tabId, lane, terminalSessionId, currentCwd } = record.info;
  const { shellName: shell } = record.parts;
  return { tabId, lane, terminalSessionId, shell, cwd: currentCwd, state: record.blocks.promptState() };
};

export const blockForModel = ({ id, command, cwd, status, exitCode, truncated, output }: TerminalBlock) => ({
  ...{ id, command, cwd, status, exitCode, output },
  ...(truncated && { truncated }),
});

/**
 * The exit code is given only for a finished block. Like truncated, it is otherwise left out and
 * not set to a placeholder.
 */
export const hostBlockForModel = ({ blockId, command, cwd, output, truncated, state, exitCode }: HostDisclosure) => ({
  ...{ id: blockId, command, cwd, output },
  ...(truncated && { truncated }),
  ...(state === 'done' && { exitCode }),
});
