import type { AgentLease, HostDisclosure, HostTerminalControl } from './host-control.ts';
import { isSameFolder } from './terminal-cwd.ts';
import type { TerminalRecord } from './terminal-record.ts';
import { settled } from './waits.ts';

/**
 * Lets the agent read what its command writes, for as long as the shell runs that very command in that very folder.
 * Answers how to end it, with or without what is still held back.
 */
export function bindHostDisclosure(
  { blocks }: TerminalRecord,
  control: HostTerminalControl,
  lease: AgentLease,
  blockId: number,
  sink: (text: string) => void,
): (flush: boolean) => void {
  let isProven = false;
  const isAuthentic = (): boolean => {
    if (isProven) return true;
    const block = blocks.get(blockId);
    if (!block) return false;
    const isCommand = block.source === 'osc133' && block.command === lease.command;
    isProven = isCommand && block.cwd !== null && isSameFolder(block.cwd, lease.cwd);
    if (!isProven) control.mismatch(lease);
    return isProven;
  };
  const feed = blocks.subscribeBlockOutput(blockId, (text) => {
    if (control.holds(lease) && isAuthentic()) sink(text);
  });
  const stop = blocks.subscribe(() => {
    if (!control.holds(lease)) return;
    const block = blocks.get(blockId);
    if (block && !isAuthentic()) return;
    if (blocks.hasExited()) control.revoke('closed');
    else if (block?.status === 'done') control.complete(lease, block.exitCode);
  });
  return (flush) => {
    stop();
    if (flush) feed.flush();
    feed.dispose();
  };
}

export interface DisclosureKey {
  readonly sessionId: string;
  readonly turnId: string;
  readonly blockId: number;
}

/** Answers when the command is no longer running, or as it stands when the time is over. */
export async function waitDisclosure(
  control: HostTerminalControl | undefined,
  { sessionId, turnId, blockId }: DisclosureKey,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<HostDisclosure | undefined> {
  const read = () => control?.disclosure(sessionId, turnId, blockId);
  if (!control || !read()) return undefined;
  await settled(
    (listener) => control.onChange(listener),
    () => read()?.state !== 'running',
    timeoutMs,
    signal,
  );
  return read();
}
