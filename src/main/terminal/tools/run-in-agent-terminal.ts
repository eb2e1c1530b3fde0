/*
 * Types an approved command into the conversation's own terminal and waits for its block. Before
 * typing, the terminal, its session, its sandbox generation and its directory are compared with
 * the approved scope, and a difference throws a RunRefusal. Once the command is typed, a missing
 * block or a different command comes back as an error result with typed set to true, so the model
 * does not take it for a command that never reached the shell.
 */
import { t } from '../../../i18n/runtime.ts';
import type { TerminalCommandScope } from '../../../shared/approval.ts';
import { terminalLaneKey } from '../../../shared/terminal-session.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../../tool-execution/contracts.ts';
import { typeConversationTerminalCommand } from '../type-conversation-command.ts';
import { settled } from '../waits.ts';
import { type RunInput, RunRefusal } from './run-input.ts';
import { blockForModel, describeTerminal, sandboxNoticeOf, sha256, terminalResult } from './terminal-result.ts';
import type { TerminalToolServices } from './terminal-tool-services.ts';

/**
 * Time for the command's block to appear, on top of the wait that the caller asked for.
 */
export const TERMINAL_RUN_START_GRACE_MS = 3000;

/** Runs an approved command in the terminal that the conversation has of its own. */
export async function runInAgentTerminal(
  services: TerminalToolServices,
  { command, waitMs }: RunInput,
  scope: TerminalCommandScope,
  { cwd: workspace, abortSignal: signal }: ToolExecutionContext,
  sessionId: string,
): Promise<ToolExecutionResult> {
  const { manager, conversations } = services;
  const { tabId, terminalSessionId, cwd = '' } = scope;
  const windowId = services.windowOf(sessionId);
  const ref = { tabId, lane: 'agent', terminalSessionId } as const;
  if (windowId === undefined || !manager.readableRecord(ref, windowId)) {
    throw new RunRefusal(`terminal ${tabId} is no longer open; nothing was typed`);
  }
  // The scope was made for the agent lane. If the conversation has been bound to a terminal since
  // then, a new call would take the host lane with its own checks.
  if (services.boundTerminal(sessionId) !== undefined) {
    throw new RunRefusal(
      "this conversation is now a terminal's pane chat; the isolated approval no longer applies. Nothing was typed.",
    );
  }
  const session = await conversations.openConversationTerminal(sessionId, windowId, workspace, signal);
  // The tab alone is not enough, since another session or sandbox can stand behind the same tabId.
  // A generation missing on both sides counts as equal.
  const isApproved = (['tabId', 'terminalSessionId', 'sandboxGeneration'] as const).every(
    (field) => session[field] === scope[field],
  );
  const record = conversations.containedRecord(ref, windowId);
  if (!isApproved || !record) {
    throw new RunRefusal('the approved agent terminal changed; nothing was typed. Call terminal_run again.');
  }
  const { blocks } = record;
  const current = blocks.currentCwd();
  // Relative paths in the command would mean something else in another directory.
  if (current !== cwd) {
    const place = current ?? 'an unreported directory';
    throw new RunRefusal(
      `terminal ${tabId} moved from ${cwd} to ${place} after approval; nothing was typed. Call terminal_run again.`,
    );
  }
  signal.throwIfAborted();
  const typed = await typeConversationTerminalCommand({
    ...{ tabId, command, cwd, signal },
    // Passed as a function, so that each lookup during typing sees the record as it is then.
    record: () => conversations.containedRecord(ref, windowId),
  });
  if (!typed.ok) {
    // What the sandbox of this shell protects has changed: only a new one can be trusted.
    if (typed.reason === 'cwd-unverified' && record.parts.gitPolicyChanged?.()) {
      manager.killTerminal(terminalLaneKey(ref));
    }
    throw new RunRefusal(`nothing was typed into terminal ${tabId}: ${typed.message}`);
  }
  const { firstBlockId: blockId } = typed;
  const subscribe = (listener: () => void) => blocks.subscribe(listener);
  // An exited shell ends the wait too, because no block may come from it any more.
  const hasBegun = () => blocks.get(blockId) !== null || blocks.hasExited();
  // The result is not used: the second wait follows in either case, with waitMs of its own.
  await settled(subscribe, hasBegun, TERMINAL_RUN_START_GRACE_MS, signal);
  const isOver = () => blocks.get(blockId)?.status === 'done' || blocks.hasExited();
  // The exit of the shell also ends this wait, so finished requires that a block exists.
  const finished = (await settled(subscribe, isOver, waitMs, signal)) && blocks.get(blockId) !== null;

  const block = blocks.get(blockId);
  // Repositories are checked only after a finished command; what is found joins the sandbox
  // notice.
  const found = finished ? await record.parts.checkRepositories?.() : undefined;
  const about = { ...describeTerminal(record), ...sandboxNoticeOf(record, found), typed: true, finished };
  if (!block) return terminalResult({ ...about, error: t('be_terminalRun.notVerified', { tabId }) }, true);
  // Spaces around the command do not count as a difference. The audit gets the two hashes and not
  // the commands themselves.
  if (block.command.trim() !== command.trim()) {
    services.auditMismatch({
      ...{ ...ref, sessionId, approvedSha256: scope.commandSha256, ranSha256: sha256(block.command) },
    });
    const error = t('be_terminalRun.ranDifferentCommand', { tabId });
    return terminalResult({ ...about, error, block: blockForModel(block) }, true);
  }
  return terminalResult({
    ...about,
    block: blockForModel(block),
    ...(!finished && {
      note: t('be_terminalRun.stillRunning', { tabId, blockId }),
      continuation: { tabId, terminalSessionId, blockId },
    }),
  });
}
