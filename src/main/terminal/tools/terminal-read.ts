/*
 * Defines the tool with which the model reads terminal blocks. The arguments are checked first,
 * then the session and its window, and read does the rest. Without arguments it lists the
 * conversation's own terminal; with a session id it returns blocks of it. For any other terminal
 * it gives out only a block disclosed to this conversation in its current turn. Refusals are
 * returned as error results and not thrown.
 */
import { t } from '../../../i18n/runtime.ts';
import { currentHostTerminalTurn } from '../../conversation/turn/host-terminal-turn.ts';
import type { ToolExecutionResult, ToolInput, ToolRecord } from '../../tool-execution/contracts.ts';
import { createDynamicTool, toolSessionId } from '../../tool-execution/registry/tool-record.ts';
import {
  blockForModel,
  describeTerminal,
  hostBlockForModel,
  sandboxNoticeOf,
  terminalResult,
} from './terminal-result.ts';
import type { TerminalToolServices } from './terminal-tool-services.ts';

/**
 * The list has this fixed size; the two limits below apply to a targeted read.
 */
const TERMINAL_READ_LIST_BLOCKS = 10;
const TERMINAL_READ_DEFAULT_LIMIT = 3;
const TERMINAL_READ_MAX_LIMIT = 20;

interface ReadInput {
  readonly terminalSessionId?: string;
  readonly tabId?: string;
  readonly blockId?: number;
  readonly limit?: number;
}

const refuse = (error: string) => terminalResult({ error }, true);

/**
 * Gives the first fault as text, or undefined if the input can be used. It repeats in code the
 * types and bounds that the schema states.
 */
function faultOf(input: ToolInput): string | undefined {
  const { terminalSessionId, tabId, blockId, limit, ...others } = input;
  // An absent value passes. With Infinity as max a blockId has no upper bound, yet 0, 2.5 and '3'
  // fail.
  const isCount = (value: unknown, max: number) =>
    value === undefined || (Number.isInteger(value) && (value as number) >= 1 && (value as number) <= max);
  if (Object.keys(others).length > 0) return 'unknown terminal_read argument';
  if (terminalSessionId !== undefined && typeof terminalSessionId !== 'string')
    return 'terminalSessionId must be a string';
  if (tabId !== undefined && typeof tabId !== 'string') return 'tabId must be a string';
  if (!isCount(blockId, Infinity)) return 'blockId must be a positive integer';
  return isCount(limit, TERMINAL_READ_MAX_LIMIT)
    ? undefined
    : `limit must be an integer from 1 to ${TERMINAL_READ_MAX_LIMIT}`;
}

export const createTerminalReadTool = (getServices: () => TerminalToolServices | undefined): ToolRecord =>
  createDynamicTool({
    name: 'terminal_read',
    source: 'builtin',
    category: 'read',
    parallelSafe: true,
    isReadOnly: () => true,
    description: t('be_terminalRead.toolDescription'),
    jsonSchema: {
      type: 'object',
      additionalProperties: false,
      properties: {
        terminalSessionId: { type: 'string', description: t('be_terminalRead.sessionDescription') },
        tabId: { type: 'string', description: t('be_terminalRead.tabIdDescription') },
        blockId: { type: 'integer', minimum: 1, description: t('be_terminalRead.blockIdDescription') },
        limit: {
          ...{ type: 'integer', minimum: 1, maximum: TERMINAL_READ_MAX_LIMIT },
          description: t('be_terminalRead.limitDescription', {
            defaultLimit: TERMINAL_READ_DEFAULT_LIMIT,
            maxLimit: TERMINAL_READ_MAX_LIMIT,
          }),
        },
      },
    },
    execute: async (input: ToolInput | undefined, context) => {
      // Missing input is the same as an empty object and leads to the list; null and arrays are
      // refused.
      if (input !== undefined && (typeof input !== 'object' || input === null || Array.isArray(input))) {
        return refuse('terminal_read expects an object');
      }
      const fault = faultOf(input ?? {});
      if (fault) return refuse(fault);
      const sessionId = toolSessionId(context);
      // Asked for at each call, because the services may be undefined when the tool is created.
      const services = getServices();
      const windowId = sessionId === undefined ? undefined : services?.windowOf(sessionId);
      if (!services || sessionId === undefined || windowId === undefined) {
        return refuse(
          'terminal_read is available only to a conversation in an app window (or its sub-agents); this session has no terminals',
        );
      }
      return read(services, sessionId, windowId, (input ?? {}) as ReadInput);
    },
  });

function read(
  services: TerminalToolServices,
  sessionId: string,
  windowId: number,
  input: ReadInput,
): ToolExecutionResult {
  const { manager, conversations } = services;
  // May be missing, if the conversation has no terminal of its own; the listing then is empty,
  // with a note, and no error.
  const own = conversations.conversationTerminalRef(sessionId, windowId);
  // Any argument makes this a targeted read: a limit alone does not shorten the list but is
  // refused below for want of a terminalSessionId.
  if (Object.keys(input).length === 0) {
    const record = own && manager.readableRecord(own, windowId);
    if (!record) return terminalResult({ terminals: [], note: t('be_terminalRead.noTerminals') });
    const recentBlocks = record.blocks.list().slice(0, TERMINAL_READ_LIST_BLOCKS);
    const terminal = { ...describeTerminal(record), exited: record.exited, recentBlocks };
    return terminalResult({ terminals: [terminal], ...sandboxNoticeOf(record) });
  }
  const { terminalSessionId, blockId, limit = TERMINAL_READ_DEFAULT_LIMIT } = input;
  if (!terminalSessionId) {
    return refuse(
      "targeted terminal_read requires terminalSessionId; call terminal_read with no arguments to list this conversation's isolated terminal",
    );
  }
  // Without a tabId the conversation's own tab is assumed, so a block of a host terminal needs its
  // tabId once an own terminal exists.
  const tabId = input.tabId ?? own?.tabId;
  if (tabId === undefined) {
    return refuse(
      'This conversation has no isolated terminal. Host terminal output is private; ask the user to attach a command block explicitly.',
    );
  }
  // Both ids must match. An earlier session of the same tab is not the own terminal and goes the
  // way of a host terminal.
  if (own?.tabId !== tabId || own.terminalSessionId !== terminalSessionId) {
    const turnId = currentHostTerminalTurn(sessionId)?.turnId;
    const ref = { tabId, lane: 'manual', terminalSessionId } as const;
    const control = manager.readableRecord(ref, windowId)?.control;
    // A disclosure is looked up by conversation, turn and block together, so a read without
    // blockId or outside a host turn finds none.
    const disclosure = blockId && turnId ? control?.disclosure(sessionId, turnId, blockId) : undefined;
    // One text for every failure, so the answer does not tell whether such a terminal or block
    // exists.
    if (!disclosure) return refuse('No matching isolated terminal belongs to this conversation.');
    return terminalResult({ tabId, terminalSessionId, terminal: 'host', block: hostBlockForModel(disclosure) });
  }
  const record = manager.readableRecord(own, windowId);
  // The reference can match while its record is not readable in this window.
  if (!record) {
    return refuse(
      `no terminal with tabId ${JSON.stringify(tabId)}; call terminal_read with no arguments to list terminals`,
    );
  }
  const about = { ...describeTerminal(record), ...sandboxNoticeOf(record) };
  // Without a blockId the newest blocks come, 3 by default and 20 at most; with one, limit has no
  // effect.
  if (blockId === undefined)
    return terminalResult({ ...about, blocks: record.blocks.recent(limit).map(blockForModel) });
  const block = record.blocks.get(blockId);
  return block
    ? terminalResult({ ...about, block: blockForModel(block) })
    : refuse(`no block ${blockId} in terminal ${tabId}`);
}
