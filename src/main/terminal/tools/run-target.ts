// Finds the terminal that a command is for, and what about it the user's approval has to name.
import { realpath, stat } from 'node:fs/promises';
import { t } from '../../../i18n/runtime.ts';
import type { TerminalCommandScope } from '../../../shared/approval.ts';
import { currentHostTerminalTurn } from '../../conversation/turn/host-terminal-turn.ts';
import { PROMPT_STATE_TEXT } from '../prompt-state-text.ts';
import type { ShellVerdict } from '../shell-verdict.ts';
import type { TerminalRecord } from '../terminal-record.ts';
import { verifyAgentTerminalShell } from '../type-conversation-command.ts';
import { verifyHostTerminalShell } from '../type-host-command.ts';
import { type RunInput, RunRefusal } from './run-input.ts';
import { sha256 } from './terminal-result.ts';
import { type TerminalToolServices, workspaceTerminal } from './terminal-tool-services.ts';

/**
 * The session may be missing here; scopeOfCommand refuses that case before it passes the caller
 * on.
 */
interface Caller {
  readonly sessionId: string | undefined;
  readonly cwd: string;
  readonly signal?: AbortSignal;
}

/**
 * Builds the scope that the approval is given for. Nothing is typed here: the run functions later
 * compare the live terminal with this scope, so a field left out of it cannot be checked then.
 */
export async function scopeOfCommand(
  services: TerminalToolServices | undefined,
  input: RunInput,
  caller: Caller,
): Promise<TerminalCommandScope> {
  const { sessionId } = caller;
  const windowId = sessionId === undefined ? undefined : services?.windowOf(sessionId);
  if (!services || sessionId === undefined || windowId === undefined) {
    throw new RunRefusal(
      'terminal_run is available only to a conversation in an app window (or its sub-agents); this session has no terminals',
    );
  }
  // The binding of the conversation picks the lane. A tabId in the input can only confirm that
  // choice; another one is refused in either lane.
  const tabId = services.boundTerminal(sessionId);
  return tabId === undefined
    ? agentScope(services, input, { ...caller, sessionId, windowId })
    : hostScope(services, input, { sessionId, windowId, tabId });
}

/**
 * Goes from the turn to the terminal, its shell, its prompt and its control, and only then to the
 * slower checks of shell and disk. Each obstacle has its own text, so the model can tell whether
 * waiting helps.
 */
async function hostScope(
  services: TerminalToolServices,
  input: RunInput,
  { sessionId, windowId, tabId }: { sessionId: string; windowId: number; tabId: string },
): Promise<TerminalCommandScope> {
  if (input.tabId !== undefined && input.tabId !== tabId) {
    throw new RunRefusal("terminal_run types only into this pane chat's own terminal");
  }
  // The turn's id goes into the scope, which is how the approval stays limited to this turn.
  const turn = currentHostTerminalTurn(sessionId);
  if (!turn) {
    throw new RunRefusal(
      "Only a message the user typed in this pane's chat can run a command in its terminal; this turn did not come from the user. Nothing was typed.",
    );
  }
  const record = workspaceTerminal(services, tabId, windowId);
  if (!record?.control) {
    throw new RunRefusal(
      "This pane chat's terminal is not available for agent commands (closed, restarting, or shown in the side panel). Nothing was typed.",
    );
  }
  const { shellName: shell, info } = record.parts;
  if (shell !== 'zsh' && shell !== 'bash') {
    const name = JSON.stringify(shell || 'an unknown shell');
    throw new RunRefusal(
      `terminal ${tabId} runs ${name}; agent commands need zsh or bash with shell integration. Nothing was typed.`,
    );
  }
  const state = record.blocks.promptState();
  // These two states are taken out before assertReady because they need other words: with a reason
  // there is no integration to wait for, without one the first prompt may still come.
  if (state === 'no-shell-integration' || state === 'shell-starting') {
    const reason = info.integrationUnavailableReason;
    throw new RunRefusal(
      reason
        ? `terminal ${tabId} has no shell integration (${reason}), so the agent cannot type into it. Nothing was typed.`
        : t('be_terminalRun.hostNoPromptYet', { tabId }),
    );
  }
  assertReady(record);
  // Mode and generation come from one call and so belong together. Control can still change during
  // the awaits below, which is why runInHostTerminal compares the generation again.
  const { mode, generation: controlGeneration } = record.control.state();
  if (mode === 'agent') {
    throw new RunRefusal(
      `terminal ${tabId} is still running an earlier approved command; wait for it or ask the user. Nothing was typed.`,
    );
  }
  if (mode !== 'available') {
    throw new RunRefusal(
      `the user has control of terminal ${tabId}; they must hand it back before the agent can type. Nothing was typed.`,
    );
  }
  const { cwd, verified } = await verifiedPlace(record, verifyHostTerminalShell);
  // Resolved from the path that the shell check returned, not from the one that the terminal
  // reported.
  const place = await physicalFolder(verified);
  if (!place) {
    throw new RunRefusal(`terminal ${tabId}'s directory could not be identified on disk; nothing was typed`);
  }
  // Both names of the folder are kept. If /work/link points to /data/repo, cwd can stay /work/link
  // for comparison with the prompt, while physicalCwd and cwdForMatch are /data/repo.
  return {
    ...{ kind: 'terminal-command', lane: 'manual', commandSha256: sha256(input.command) },
    ...{ tabId, terminalSessionId: info.terminalSessionId, sessionId, turnId: turn.turnId, shell },
    ...{ cwd, ...place, cwdForMatch: place.physicalCwd, controlGeneration },
  };
}

/** The folder itself and not its name: another one could take its place. */
export async function physicalFolder(path: string) {
  try {
    const physicalCwd = await realpath(path);
    // As bigint, because an inode number can exceed what a number holds exactly; as strings, so
    // that === compares them.
    const { dev, ino } = await stat(physicalCwd, { bigint: true });
    return { physicalCwd, cwdDevice: String(dev), cwdInode: String(ino) };
  } catch {
    // Any failure gives undefined: hostScope then refuses, and a later check takes the folder for
    // replaced.
    return undefined;
  }
}

async function agentScope(
  { conversations }: TerminalToolServices,
  input: RunInput,
  { sessionId, windowId, cwd: workspace, signal }: Caller & { sessionId: string; windowId: number },
): Promise<TerminalCommandScope> {
  // The tab is known only after this call, so a tabId in the input is compared below and not
  // before.
  const session = await conversations.openConversationTerminal(sessionId, windowId, workspace, signal);
  const { tabId, terminalSessionId, lane, substrate, sandboxGeneration } = session;
  if (input.tabId !== undefined && input.tabId !== tabId) {
    throw new RunRefusal("terminal_run cannot target a host terminal or another conversation's terminal");
  }
  const record = conversations.containedRecord(session, windowId);
  // The scope below says lane agent, so a terminal without a contained record, of another lane or
  // on another substrate must not get that far.
  if (!record || lane !== 'agent' || substrate !== 'asrt') {
    throw new RunRefusal('terminal_run requires an isolated agent terminal');
  }
  assertReady(record);
  const { cwd, verified } = await verifiedPlace(record, verifyAgentTerminalShell);
  // Unlike the host scope, this one names no turn and no conversation. A missing generation is
  // left out, which runInAgentTerminal reads back as undefined on both sides.
  return {
    ...{ kind: 'terminal-command', lane: 'agent', commandSha256: sha256(input.command), tabId, terminalSessionId },
    ...(sandboxGeneration !== undefined && { sandboxGeneration }),
    ...{ cwd, cwdForMatch: verified },
  };
}

/**
 * Any state but ready is refused, since typed text would go to a running program or join what
 * already stands at the prompt.
 */
function assertReady({ blocks, ref: { tabId } }: TerminalRecord): void {
  const state = blocks.promptState();
  if (state === 'ready') return;
  const reason = state === 'not-found-handler' ? t('be_terminalRun.notFoundHandler') : PROMPT_STATE_TEXT[state];
  throw new RunRefusal(
    `terminal ${tabId} is not waiting at an empty prompt: ${reason}. Nothing was typed; the arguments are fine — call again only after the terminal is idle`,
  );
}

/**
 * Returns two paths: cwd as the blocks report it, for later comparison with the prompt, and
 * verified as the shell check confirms it. The check is passed in because each lane has its own.
 */
async function verifiedPlace(
  record: TerminalRecord,
  verify: (record: TerminalRecord, cwd: string) => Promise<ShellVerdict>,
): Promise<{ cwd: string; verified: string }> {
  const { tabId } = record.ref;
  const cwd = record.blocks.currentCwd();
  // Without a reported directory there is nothing to verify, so this comes before the shell check.
  if (cwd === null) throw new RunRefusal(`terminal ${tabId} has not reported its working directory yet`);
  const verdict = await verify(record, cwd);
  if (verdict.ok) return { cwd, verified: verdict.cwd };
  throw new RunRefusal(`terminal ${tabId} cannot take a command: ${verdict.message}. Nothing was typed`);
}
