/*
 * Types an approved command into the user's terminal and reports what that terminal discloses
 * about it. The approval is tied to one conversation, turn, shell, control generation and folder,
 * and all of these are compared again before typing. The lookups are closures, so the typing
 * helper can repeat them while it works. After typing, one wait yields a disclosure, whose state
 * decides the shape of the result.
 */
import { t } from '../../../i18n/runtime.ts';
import type { TerminalCommandScope } from '../../../shared/approval.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { currentHostTerminalTurn } from '../../conversation/turn/host-terminal-turn.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../../tool-execution/contracts.ts';
import { waitDisclosure } from '../host-disclosure.ts';
import { typeApprovedHostCommand } from '../type-host-command.ts';
import { TERMINAL_RUN_START_GRACE_MS } from './run-in-agent-terminal.ts';
import { type RunInput, RunRefusal } from './run-input.ts';
import { physicalFolder } from './run-target.ts';
import { hostBlockForModel, sha256, terminalResult } from './terminal-result.ts';
import { type TerminalToolServices, workspaceTerminal } from './terminal-tool-services.ts';

/** Runs an approved command in the terminal of the user that this conversation belongs to. */
export async function runInHostTerminal(
  services: TerminalToolServices,
  { command, waitMs }: RunInput,
  scope: TerminalCommandScope,
  { abortSignal: signal, hostTerminalRoute: route }: ToolExecutionContext,
  sessionId: string,
): Promise<ToolExecutionResult> {
  const { tabId, terminalSessionId, physicalCwd = '', cwd } = scope;
  if (scope.sessionId !== sessionId) {
    throw new RunRefusal('this approval belongs to another conversation; nothing was typed');
  }
  // An approval ends with its turn: a later message in the same chat has another turnId and needs
  // a new one.
  const turn = currentHostTerminalTurn(sessionId);
  if (!turn || turn.turnId !== scope.turnId) {
    throw new RunRefusal('this approval belongs to another turn of this conversation; nothing was typed');
  }
  // A plain Error and not a RunRefusal, so the caller does not turn it into a result for the model
  // but lets it through.
  if (!route) throw new Error('terminal_run reached a host terminal without its sealed execution route');
  const windowId = services.windowOf(sessionId);
  if (windowId === undefined) throw new RunRefusal(`terminal ${tabId} is no longer open; nothing was typed`);
  const bound = () => services.boundTerminal(sessionId) === tabId;
  // The session is compared as well as the tab, so a terminal restarted in the same tab counts as
  // gone.
  const terminal = () => {
    const record = workspaceTerminal(services, tabId, windowId);
    return record?.ref.terminalSessionId === terminalSessionId ? record : undefined;
  };
  // A folder deleted and made again can have the same path, so device and inode are compared too.
  // A folder that cannot be read gives no place and counts as replaced.
  const folderChange = async () => {
    const place = await physicalFolder(physicalCwd);
    const isSame = (['physicalCwd', 'cwdDevice', 'cwdInode'] as const).every(
      (field) => place?.[field] === scope[field],
    );
    return isSame ? undefined : `terminal ${tabId}'s directory was replaced on disk`;
  };
  // Gives the first difference from the approval, or undefined if there is none. The checks in
  // memory come first and the one on disk last; the text is the start of a sentence that the
  // caller completes.
  const change = async (): Promise<string | undefined> => {
    if (!bound()) return "this conversation is no longer this terminal's pane chat";
    const record = terminal();
    const control = record?.control?.state();
    if (!record || !control) return `terminal ${tabId} was replaced, closed or moved to the side panel`;
    if (record.parts.shellName !== scope.shell) return `terminal ${tabId}'s shell changed`;
    // The mode alone would not do: control that is available again under another generation is not
    // the control that was approved.
    if (control.mode !== 'available' || control.generation !== scope.controlGeneration) {
      return `control of terminal ${tabId} changed`;
    }
    if (record.blocks.currentCwd() !== cwd) return `terminal ${tabId} moved to another directory`;
    return folderChange();
  };
  const changed = await change();
  if (changed) throw new RunRefusal(`${changed} after approval; nothing was typed. Call terminal_run again.`);
  signal.throwIfAborted();

  // Taken before typing, so the wait below asks the same control even if the lookup no longer
  // finds the terminal.
  const control = terminal()?.control;
  const typed = await typeApprovedHostCommand({
    ...{ tabId, requestingSessionId: sessionId, turn, line: command, expectedCwd: physicalCwd, signal, bound },
    record: terminal,
    // Preparing the command takes time, so the route and the folder are checked once more. An
    // error from the route becomes a verdict, which ends in a refusal like the others.
    effectCheck: async () => {
      try {
        await route.recheck();
      } catch (error) {
        return { ok: false, message: errorMessageOf(error) };
      }
      const moved = await folderChange();
      return moved ? { ok: false, message: `${moved} while the command was being prepared` } : { ok: true };
    },
  });
  if (!typed.ok) throw new RunRefusal(`nothing was typed into terminal ${tabId}: ${typed.message}`);
  const { firstBlockId: blockId } = typed;
  const key = { sessionId, turnId: turn.turnId, blockId };
  // One wait covers both the start and the run: a waitMs of 5000 gives 8000 ms in all.
  const disclosure = await waitDisclosure(control, key, TERMINAL_RUN_START_GRACE_MS + waitMs, signal);
  if (!disclosure) throw new Error('Host terminal disclosure is missing for a command its lease typed.');

  const about = { tabId, terminalSessionId, terminal: 'host', typed: true };
  if (disclosure.interruption === 'command-mismatch') {
    const ran = terminal()?.blocks.get(blockId)?.command ?? '';
    services.auditMismatch({
      ...{ tabId, lane: 'manual', terminalSessionId, sessionId },
      ...{ approvedSha256: scope.commandSha256, ranSha256: sha256(ran) },
    });
    // No block goes into this result, so the output of a command that was not approved does not
    // reach the model.
    return terminalResult({ ...about, error: t('be_terminalRun.hostRanDifferentCommand', { tabId }) }, true);
  }
  const block = hostBlockForModel(disclosure);
  switch (disclosure.state) {
    case 'done':
      return terminalResult({ ...about, finished: true, block });
    case 'interrupted': {
      const note = t('be_terminalRun.hostInterrupted', { tabId });
      // The reason is passed on, but no continuation, unlike for a command that is still running.
      return terminalResult({ ...about, finished: false, block, interrupted: disclosure.interruption, note });
    }
    case 'running': {
      const note = t('be_terminalRun.stillRunning', { tabId, blockId });
      const continuation = { tabId, terminalSessionId, blockId };
      return terminalResult({ ...about, finished: false, block, note, continuation });
    }
  }
}
