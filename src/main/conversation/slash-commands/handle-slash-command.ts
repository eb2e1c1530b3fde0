/*
 * Answers slash commands within the host, so that they need no ordinary model turn. The handler
 * turns away input that did not come from the user's keyboard, looks the name up in one table and
 * runs what it finds there. A command that returns text has it sent through the turn callbacks and
 * wrapped as a result; one that returns a finished result is passed on as it is.
 */
import { t } from '../../../i18n/runtime.ts';
import { isUserKeyboardOrigin } from '../../../shared/chat-origin.ts';
import { shortSessionId } from '../../../shared/session-ids.ts';
import type { TurnInputOrigin } from '../../../shared/turn-event.ts';
import type { TurnCallbacks, TurnResult } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { goalCommand, memoryCommand, rememberCommand } from './memory-commands.ts';
import { modelCommand } from './model-command.ts';
import { loadCommand, newCommand, sessionsCommand } from './session-commands.ts';
import type { SlashCommand, SlashCommandRun } from './slash-command.ts';

const COMMANDS: Readonly<Record<string, SlashCommandRun>> = {
  new: newCommand,
  remember: rememberCommand,
  memory: memoryCommand,
  sessions: sessionsCommand,
  load: loadCommand,
  model: modelCommand,
  vendor: vendorCommand,
  compact: compactCommand,
  tools: toolsCommand,
  // A missing permission service gives the same answer as one that returns nothing.
  permission: async ({ loop, args }) =>
    (await loop.deps.runPermissionCommand?.(args, loop)) ?? t('be_conversationLoop.cmdPermissionUnavailable'),
  goal: goalCommand,
  help: () => t('be_conversationLoop.cmdHelp'),
};

/**
 * Only own keys count, so inherited names such as toString are not commands. The match is
 * case-sensitive.
 */
export const isSlashCommand = (name: string): boolean => Object.hasOwn(COMMANDS, name);

/** The host answers instead of the model. */
export async function handleSlashCommand(
  loop: ConversationLoop,
  name: string,
  args: string,
  inputOrigin: TurnInputOrigin | undefined,
  callbacks: TurnCallbacks,
  anchorMessageId: string,
): Promise<TurnResult> {
  const answer = isUserKeyboardOrigin(inputOrigin)
    ? await run(name, { loop, args, callbacks, anchorMessageId })
    : t('be_conversationLoop.nonKeyboardSlashCommandBlocked');
  // A finished result skips both callbacks below.
  if (typeof answer !== 'string') return answer;
  callbacks.onTextDelta?.(answer);
  callbacks.onTurnComplete?.(answer);
  return { text: answer, toolCalls: [], route: 'command' };
}

const run = (name: string, command: SlashCommand) =>
  isSlashCommand(name) ? COMMANDS[name]!(command) : t('be_conversationLoop.cmdUnknown', { command: name });

function vendorCommand({ loop }: SlashCommand): string {
  const { inputTokens, outputTokens } = loop.cumulativeUsage;
  return t('be_conversationLoop.cmdVendorInfo', {
    vendor: loop.getVendor(),
    session: shortSessionId(loop.getSessionId()),
    input: inputTokens,
    output: outputTokens,
  });
}

async function compactCommand({ loop, args, callbacks }: SlashCommand): Promise<string | TurnResult> {
  // Taken before the compaction, since the loop may hold another controller, or none, once it is
  // over.
  const signal = loop.currentAbortController?.signal;
  const focus = args.trim();
  const { summary } = await loop.manualCompact({ ...callbacks, ...(focus !== '' && { focus }) });
  // An interrupted compaction gives an empty result instead of its summary, and so sends no text
  // to the user.
  return signal?.aborted ? { text: '', toolCalls: [], route: 'command', stopReason: 'interrupted' } : summary;
}

function toolsCommand({ loop }: SlashCommand): string {
  // The label is the plugin's id if there is one, else the MCP server's, else the general source.
  const lines = loop.toolRegistry
    .getModelVisibleTools()
    .map((tool) => `${tool.name} [${tool.pluginId ?? tool.mcpServerId ?? tool.source}]`);
  return lines.join('\n') || t('be_conversationLoop.cmdToolsEmpty');
}
