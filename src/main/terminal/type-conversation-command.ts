/*
 * Connects the generic typing procedure with the terminal that a conversation owns: it supplies
 * the shell check, the guarded write and the observation of the running command. A request is
 * refused early when the Git policy of the terminal has changed; otherwise the line is typed, and
 * just before Enter an observation is attached to the block that the command will get. That
 * observation lives on the record, one at a time, until the block is done, turns out to be another
 * command, or is stopped.
 */
import { t } from '../../i18n/runtime.ts';
import { createLogger } from '../logging/logger.ts';
import { beginAgentTerminalObservation } from '../shell/observation.ts';
import { agentShellVerdict, readAgentShellState } from './agent-shell-reading.ts';
import type { TerminalBlock } from '../../shared/terminal-session.ts';
import { hostShellVerdict, readHostShellForeground } from './host-shell-reading.ts';
import { refuseShell, type ShellVerdict, type VerifyOptions } from './shell-verdict.ts';
import { isSameFolder } from './terminal-cwd.ts';
import type { TerminalRecord } from './terminal-record.ts';
import { typeAgentTerminalCommand, type TypingResult } from './type-command.ts';

const log = createLogger('terminal');

export async function verifyAgentTerminalShell(
  { parts, blocks }: TerminalRecord,
  cwd: string,
  options?: VerifyOptions,
): Promise<ShellVerdict> {
  const { pid } = parts.pty;
  const reported = blocks.reportedShellPid();
  if (process.platform !== 'linux') {
    // Elsewhere the sandbox becomes the shell itself, under one and the same number.
    if (reported === pid)
      return hostShellVerdict(await readHostShellForeground(pid, options), pid, parts.shellName, cwd);
    return refuseShell('foreground-not-shell', "the shell that reported the prompt is not the terminal's shell");
  }
  // Here the number that the prompt reported is judged together with the state read from the
  // sandbox, not compared with the number of the pty process.
  const state = await readAgentShellState(pid, parts.shellName, cwd, options);
  return agentShellVerdict(state, cwd, reported);
}

interface ConversationCommand {
  readonly tabId: string;
  readonly command: string;
  readonly cwd: string;
  readonly signal?: AbortSignal;
  /** The terminal of the conversation, as long as its sandbox holds. */
  readonly record: () => TerminalRecord | undefined;
}

/** Types into the terminal that a conversation has of its own. */
export async function typeConversationTerminalCommand(typed: ConversationCommand): Promise<TypingResult> {
  const { tabId, command, cwd, signal } = typed;
  const record = typed.record();
  // Compares identity, so a terminal that was replaced in the meantime is not live even though the
  // conversation has one again.
  const isLive = () => record !== undefined && typed.record() === record;
  if (record && hasPolicyChanged(record)) {
    return { ok: false, reason: 'cwd-unverified', message: t('sandboxPolicy.terminalChanged') };
  }
  return typeAgentTerminalCommand(
    {
      ...(signal && { signal }),
      blocks: record?.blocks,
      cols: record?.cols ?? 0,
      isLive,
      write: (text) => {
        // Text for a dead or cancelled terminal is dropped silently; the typing steps notice the
        // same condition in their own checks.
        if (!signal?.aborted && isLive()) record?.write(text);
      },
      // The record exists whenever this runs, because typing refuses earlier when there are no
      // blocks.
      verify: (options) => verifyAgentTerminalShell(record!, cwd, options),
      onBeforeEnter: (blockId) => {
        // Throwing here prevents Enter, so no command starts in a terminal that can no longer be
        // observed.
        if (!record || !isLive() || signal?.aborted) throw new Error('Terminal observation session is unavailable.');
        observe(record, { blockId, command: command.trim(), cwd });
      },
      missing: `no contained agent terminal with tabId ${JSON.stringify(tabId)} in this window`,
    },
    command,
    () => log.info({ ...record?.ref, chars: command.length }, 'terminal: typed an approved agent command'),
  );
}

function hasPolicyChanged({ parts }: TerminalRecord): boolean {
  try {
    return parts.gitPolicyChanged?.() === true;
  } catch (error) {
    log.warn({ tabId: parts.info.tabId, err: error }, 'terminal: Git protection refresh failed');
    // A policy that cannot be read counts as changed, and nothing is typed.
    return true;
  }
}

interface ObservedCommand {
  readonly blockId: number;
  readonly command: string;
  readonly cwd: string;
}

/** Whoever follows the conversation sees the command while it runs, unless the user ever typed here too. */
function observe(record: TerminalRecord, observed: ObservedCommand): void {
  if (record.observation) throw new Error('Terminal observation command is still active.');
  const { blocks, parts } = record;
  const { blockId, command, cwd } = observed;
  const lease = beginAgentTerminalObservation({
    ...{ kind: 'terminal', command, cwd },
    sandbox: { mode: 'isolated', detail: parts.info.substrate },
  });
  // Without a lease the command is still entered, only unobserved.
  if (!lease) return;
  // Counts user input over the life of the terminal, not of this command. After a single key,
  // output and egress are withheld for later commands too, while their end is still reported.
  const isOurs = blocks.userInputGeneration() === 0;
  const releases: (() => void)[] = [];
  const stop = () => {
    // The comparison keeps a late stop from removing the observation of a newer command.
    if (record.observation === observation) record.observation = undefined;
    // Emptying the list while reading it makes a second stop release nothing twice.
    for (const release of releases.splice(0)) release();
  };
  const observation = {
    blockId,
    stop: () => {
      stop();
      lease.finish(null, 'interrupted');
    },
    revoke: () => observation.stop(),
  };
  // Set before the subscriptions below, since `admitted` accepts nothing while the record names
  // another observation.
  record.observation = observation;
  const admitted = (): TerminalBlock | undefined => {
    if (record.observation !== observation) return undefined;
    const block = blocks.get(blockId);
    // No block yet means that the command has not begun, and the observation goes on waiting. A
    // block with another command or folder ends it.
    if (!block || isObserved(block, observed)) return block ?? undefined;
    observation.revoke();
    log.warn(record.ref, 'Terminal observation command does not match its admitted block.');
    return undefined;
  };
  if (isOurs) {
    const feed = blocks.subscribeBlockOutput(blockId, (text) => {
      // Checked for each piece of text, so output of a block that does not match is not passed on.
      if (admitted()) lease.write(text);
    });
    releases.push(() => feed.dispose());
    if (parts.egressToken !== undefined) lease.bindEgress(parts.egressToken);
  }
  releases.push(
    blocks.subscribe(() => {
      const block = admitted();
      if (block?.status !== 'done') return;
      // Releases the subscriptions first, so that nothing is written to the lease after it has
      // finished.
      stop();
      lease.finish(block.exitCode);
    }),
  );
}

/**
 * A block whose folder is unknown does not match, even when the command is the same.
 */
const isObserved = (block: TerminalBlock, { command, cwd }: ObservedCommand): boolean =>
  block.source === 'osc133' && block.command === command && block.cwd !== null && isSameFolder(block.cwd, cwd);
