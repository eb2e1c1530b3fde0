/*
 * Defines terminal_run, which works in two steps. For the approval, scopeOfCommand finds the
 * terminal and describes it in a scope; for the execution, that scope comes back in the context's
 * metadata, and run checks the input against it before it picks the host or the agent lane. The
 * tools made here are remembered, so that hostTerminalApprovalFacts can recognize them when an
 * approval card is built.
 */
import { t } from '../../../i18n/runtime.ts';
import type { ApprovalMemoryScope } from '../../../shared/approval.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { currentHostTerminalTurn } from '../../conversation/turn/host-terminal-turn.ts';
import type { ApprovalRequest } from '../../permissions/contracts.ts';
import type { ToolExecutionContext, ToolInput, ToolRecord } from '../../tool-execution/contracts.ts';
import { CallRefusal } from '../../tool-execution/tool-call.ts';
import { createDynamicTool, toolSessionId } from '../../tool-execution/registry/tool-record.ts';
import { MAX_AGENT_COMMAND_CHARS } from '../command-line/check-command-line.ts';
import { runInAgentTerminal } from './run-in-agent-terminal.ts';
import { runInHostTerminal } from './run-in-host-terminal.ts';
import { DEFAULT_WAIT_SECONDS, MAX_WAIT_SECONDS, parseRunInput, RunRefusal } from './run-input.ts';
import { scopeOfCommand } from './run-target.ts';
import { sha256, terminalResult } from './terminal-result.ts';
import type { TerminalToolServices } from './terminal-tool-services.ts';

/**
 * Recognizes a tool by the object itself, so another one that is also named terminal_run does not
 * count. Being weak, the set keeps no discarded tool alive.
 */
const runTools = new WeakSet<ToolRecord>();

export function createTerminalRunTool(getServices: () => TerminalToolServices | undefined): ToolRecord {
  const tool = createDynamicTool({
    name: 'terminal_run',
    source: 'builtin',
    category: 'shell',
    description: t('be_terminalRun.toolDescription'),
    jsonSchema: {
      type: 'object',
      additionalProperties: false,
      properties: {
        command: {
          type: 'string',
          maxLength: MAX_AGENT_COMMAND_CHARS,
          description: t('be_terminalRun.commandDescription'),
        },
        tabId: { type: 'string', description: t('be_terminalRun.tabIdDescription') },
        waitSeconds: {
          ...{ type: 'integer', minimum: 0, maximum: MAX_WAIT_SECONDS },
          description: t('be_terminalRun.waitSecondsDescription', {
            defaultWait: DEFAULT_WAIT_SECONDS,
            maxWait: MAX_WAIT_SECONDS,
          }),
        },
      },
      required: ['command'],
    },
    // Only the command counts: calls that differ in waitSeconds or tabId have the same key.
    approvalCacheKey: ({ command }) => sha256(JSON.stringify({ command })),
    async approvalMemoryScope(input, { cwd, sessionId }) {
      try {
        // Parsing comes first, so faulty arguments are refused before any terminal is looked up or
        // opened.
        return await scopeOfCommand(getServices(), parseRunInput(input), { cwd, sessionId });
      } catch (error) {
        // The model reads it as it stands: there is nothing wrong with the arguments themselves.
        throw new CallRefusal(errorMessageOf(error));
      }
    },
    execute: (input, context) => run(getServices(), input, context),
  });
  runTools.add(tool);
  return tool;
}

async function run(services: TerminalToolServices | undefined, input: ToolInput, context: ToolExecutionContext) {
  const scope = context.metadata.approvalMemoryScope;
  // Read before the try, so that a refusal can still name the lane; without a terminal scope it is
  // left out.
  const lane = scope?.kind === 'terminal-command' ? scope.lane : undefined;
  try {
    const parsed = parseRunInput(input);
    // The approval holds for the exact text: with a scope for "ls", the input "ls -a" has another
    // hash and is refused. A tabId may be absent, but a given one must be the approved one.
    const isAuthorized =
      scope?.kind === 'terminal-command' &&
      scope.commandSha256 === sha256(parsed.command) &&
      (parsed.tabId === undefined || parsed.tabId === scope.tabId);
    const sessionId = toolSessionId(context);
    if (!services || !isAuthorized || sessionId === undefined) {
      throw new RunRefusal(
        'this command was not authorized for a terminal; nothing was typed. Call terminal_run again.',
      );
    }
    // Both functions take the same arguments; manual stands for the user's own terminal.
    const start = scope.lane === 'manual' ? runInHostTerminal : runInAgentTerminal;
    return await start(services, parsed, scope, context, sessionId);
  } catch (error) {
    // Only a refusal promises that nothing was typed. Other errors, which can also come after
    // typing, go on to the caller.
    if (!(error instanceof RunRefusal)) throw error;
    return terminalResult({ ...(lane && { lane }), error: error.message }, true);
  }
}

/** What the card of a command for the user's own terminal shows, and that its answer holds for this once alone. */
export function hostTerminalApprovalFacts(
  tool: ToolRecord,
  scope: ApprovalMemoryScope | undefined,
  command: unknown,
): Partial<ApprovalRequest> {
  // For other tools and for the agent lane there is nothing to add, so the result is empty.
  if (!runTools.has(tool) || scope?.kind !== 'terminal-command' || scope.lane !== 'manual') return {};
  // Without its text the card would ask for consent to an unseen command, so this throws.
  if (typeof command !== 'string') throw new Error('Host terminal approval is missing its command');
  const { tabId, terminalSessionId, sessionId = '', shell = '', physicalCwd = '' } = scope;
  // If the turn is already gone, this is false and the card carries no such mark.
  const afterExternalContent = currentHostTerminalTurn(sessionId)?.externalContentSeen() === true;
  return {
    durableApprovalRecordAllowed: false,
    sandboxCapability: { kind: 'none', confidence: 'verified' },
    hostTerminal: {
      ...{ tabId, terminalSessionId, sessionId, shell, physicalCwd, command },
      ...(afterExternalContent && { afterExternalContent }),
    },
  };
}
