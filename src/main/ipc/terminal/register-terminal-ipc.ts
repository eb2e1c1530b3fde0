/*
 * Connects the terminal channels to the terminal manager and to the file evidence of finished
 * commands. Handlers turn the sender into a window id and pass it along, so the manager can match
 * a terminal with its owner. Reads go through `readable`, and input, resize and control through
 * `onLive`; both accept only a session ref in the 'manual' lane. Spawn, kill and preview have no
 * such ref to go by and work with the request or its tab id.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import { isRecord } from '../../../shared/is-record.ts';
import {
  isTerminalControlAction,
  parseTerminalSessionRef,
  type TerminalSessionRef,
  type TerminalSpawnRequest,
} from '../../../shared/terminal-session.ts';
import type { TerminalFileEvidence } from '../../checkpoints/terminal-evidence.ts';
import { terminalControlRequest } from '../../terminal/control-request.ts';
import type { TerminalManager } from '../../terminal/terminal-manager.ts';
import type { TerminalRecord } from '../../terminal/terminal-record.ts';
import { appWindowOf, type ChatDomainContext, type WindowContents } from '../chat/chat-context.ts';
import type { Ipc } from '../handle.ts';

const { terminal } = CHANNELS;

export interface TerminalDomainContext extends Pick<Ipc, 'handle'>, Pick<ChatDomainContext, 'desktop'> {
  readonly terminals?: TerminalManager;
  readonly terminalFileEvidence?: Pick<TerminalFileEvidence, 'snapshot'>;
}

/**
 * The common answer for a bad ref, another lane, a terminal the window cannot have and, in most
 * handlers, a host without terminals. The window cannot tell these apart.
 */
const STALE = { ok: false, error: 'stale-terminal-session' } as const;
const UNAVAILABLE = { ok: false, error: 'terminals-unavailable' } as const;

/** Answers what windows ask about their terminals. Each request names a terminal, and only its own window gets it. */
export function registerTerminalIpc(context: TerminalDomainContext): void {
  const { handle, terminals, terminalFileEvidence } = context;
  // Contents that belong to no app window get -1, so the lookup still runs with a number and finds
  // the owner does not match.
  const windowIdOf = (contents: WindowContents) => appWindowOf(context, contents)?.id ?? -1;
  /** Windows read the terminals of the user alone. */
  const readable = (contents: WindowContents, request: unknown): TerminalRecord | undefined => {
    const ref = parseTerminalSessionRef(request);
    return ref?.lane === 'manual' ? terminals?.readableRecord(ref, windowIdOf(contents)) : undefined;
  };
  // Runs `work` only with a manager and a manual ref. Whether the terminal is alive and belongs to
  // the window is left to the manager's methods, which get the window id for it.
  const onLive = <T>(
    contents: WindowContents,
    request: unknown,
    work: (manager: TerminalManager, ref: TerminalSessionRef, windowId: number) => T,
  ) => {
    const ref = parseTerminalSessionRef(request);
    return terminals && ref?.lane === 'manual' ? work(terminals, ref, windowIdOf(contents)) : STALE;
  };

  handle(terminal.spawn, {}, ({ contents }, request) => {
    if (!terminals) return { ok: false, reason: 'spawn-failed', message: 'no terminals on this host' };
    const wanted = (isRecord(request) ? request : {}) as unknown as TerminalSpawnRequest;
    // The owner comes after the spread, so an `ownerWindowId` in the request is overwritten by the
    // sender's own window.
    return terminals.spawnTerminal({ ...wanted, ownerWindowId: windowIdOf(contents) });
  });

  handle(terminal.input, {}, ({ contents }, request) =>
    onLive(contents, request, (manager, ref, windowId) => manager.writeTerminalInput(ref, windowId, request.data)),
  );
  handle(terminal.resize, {}, ({ contents }, request) =>
    onLive(contents, request, (manager, ref, windowId) => manager.resizeTerminal(ref, windowId, request)),
  );
  handle(terminal.control, {}, ({ contents }, request) =>
    onLive(contents, request, (manager, ref, windowId) => {
      // The action is checked before the record is looked up, so an unknown action gives
      // 'invalid-params' even for a terminal that has gone.
      if (!isTerminalControlAction(request.action)) return { ok: false, error: 'invalid-params' } as const;
      return terminalControlRequest(manager.liveRecord(ref, windowId), request.action);
    }),
  );

  handle(terminal.kill, {}, ({ contents }, request) => {
    if (!terminals) return UNAVAILABLE;
    const tabId = isRecord(request) ? String(request['tabId']) : '';
    return terminals.closeTab(tabId, windowIdOf(contents)) ? { ok: true } : STALE;
  });

  handle(terminal.preview, {}, ({ contents }, request) => {
    const tabId = isRecord(request) ? String(request['tabId']) : '';
    const blocks = terminals?.recordOfTab({ tabId, lane: 'manual' }, windowIdOf(contents))?.blocks.list();
    // Only a block with the source 'osc133' lends its command. If there is none, the answer is
    // still ok, just without a command.
    const last = blocks?.find(({ source }) => source === 'osc133');
    return blocks ? { ok: true, ...(last && { command: last.command }) } : STALE;
  });
  handle(terminal.blocks, {}, ({ contents }, request) => {
    const record = readable(contents, request);
    return record ? { ok: true, blocks: record.blocks.list() } : STALE;
  });
  handle(terminal.block, {}, ({ contents }, request) => {
    const block = readable(contents, request)?.blocks.get(request.blockId);
    // An unknown block id is answered like an unreadable terminal.
    return block ? { ok: true, block } : STALE;
  });

  handle(terminal.fileReviews, {}, async ({ contents }, request) => {
    const record = readable(contents, request);
    if (!record || !terminalFileEvidence) return STALE;
    const { currentCwd, initialCwd, terminalSessionId } = record.info;
    // Leaves out blocks without a working directory or from another source; the empty array in
    // flatMap drops them. The rest are cut down to the four fields that the snapshot is given.
    const blocks = record.blocks
      .list()
      .flatMap(({ id, startedAt, cwd, command, source }) =>
        cwd === null || source !== 'osc133' ? [] : [{ id, startedAt, cwd, command }],
      );
    // Falls back to the directory the terminal started in while no current one is known.
    const snapshot = await terminalFileEvidence.snapshot(currentCwd ?? initialCwd, blocks, terminalSessionId);
    return { ok: true, snapshot };
  });
}
