// Terminals with real shells in a home of their own, and the tools that agents have for them.
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TerminalCommandScope } from '../../shared/approval.ts';
import type { TerminalControlEvent, TerminalSpawnResult } from '../../shared/terminal-session.ts';
import type { ToolExecutionContext, ToolInput } from '../tool-execution/contracts.ts';
import { ConversationTerminals } from './conversation-terminals.ts';
import { type AgentLanes, TerminalManager } from './terminal-manager.ts';
import type { TerminalRecord } from './terminal-record.ts';
import { createTerminalReadTool } from './tools/terminal-read.ts';
import { createTerminalRunTool } from './tools/terminal-run.ts';
import type { CommandMismatch, TerminalToolServices } from './tools/terminal-tool-services.ts';

export const TAB = 'terminal:0123abcd-1';
const WINDOW = 1;

/** Settles with the change that makes it true. */
export const until = (record: TerminalRecord, isSo: () => boolean): Promise<void> =>
  new Promise((resolve) => {
    // Runs at each change that the tracker reports and unsubscribes before it resolves.
    const look = () => {
      if (!isSo()) return;
      stop();
      resolve();
    };
    const stop = record.blocks.subscribe(look);
    // Covers a condition that holds already, for which no further change may come. It has to
    // follow the subscription, since look uses stop.
    look();
  });

export function openTerminalWorld(agentLanes?: AgentLanes) {
  // The real path matters where the temporary folder is a symbolic link, as on macOS: a shell may
  // report its directory in the resolved form.
  const base = realpathSync(mkdtempSync(join(tmpdir(), 'qor-terminals-')));
  for (const folder of ['project', 'app', 'user']) mkdirSync(join(base, folder));
  // These hold for the whole process and must be set before the first shell starts, so that it
  // does not use the home of whoever runs the tests.
  Object.assign(process.env, { QOR_HOME: join(base, 'app'), HOME: join(base, 'user'), SHELL: '/bin/bash' });
  const project = join(base, 'project');
  const controls: TerminalControlEvent['control'][] = [];
  const manager = new TerminalManager({
    ...(agentLanes && { agentLanes }),
    // Takes any string as it is, without looking at the disk, and falls back to the project
    // folder.
    checkCwd: (cwd) => ({ ok: true, cwd: typeof cwd === 'string' ? cwd : project }),
    events: { data: () => {}, exit: () => {}, control: (_window, { control }) => void controls.push(control) },
  });
  const surfaces: string[] = [];
  const conversations = new ConversationTerminals({
    manager,
    // Without agent lanes the answer is false, never undefined.
    isContained: (record) => agentLanes?.isContained(record) === true,
    updateApprovalSurface: ({ kind }) => void surfaces.push(kind),
  });
  const mismatches: CommandMismatch[] = [];
  const bound = new Map<string, string>();
  const services: TerminalToolServices = {
    ...{ manager, conversations },
    // The session id 'nowhere' plays a conversation that no window shows.
    windowOf: (sessionId) => (sessionId === 'nowhere' ? undefined : WINDOW),
    // Empty at first; a test ties a conversation to a tab by adding to the map that it gets back.
    boundTerminal: (sessionId) => bound.get(sessionId),
    auditMismatch: (mismatch) => void mismatches.push(mismatch),
  };
  const runTool = createTerminalRunTool(() => services);
  const readTool = createTerminalReadTool(() => services);
  const contextOf = (sessionId: string, scope?: TerminalCommandScope): ToolExecutionContext => ({
    cwd: project,
    abortSignal: new AbortController().signal,
    metadata: { sessionId, ...(scope && { approvalMemoryScope: scope }) },
    hostTerminalRoute: { recheck: async () => {} },
  });
  // The third line of a tool's output has to be the JSON text. Its fields are spread last, so an
  // isError among them would win over the outer one.
  const payloadOf = ({ output, isError }: { output: string; isError: boolean }): Record<string, any> => ({
    isError,
    ...JSON.parse(output.split('\n')[2]!),
  });

  return {
    ...{ base, project, manager, conversations, surfaces, controls, mismatches, bound, runTool },
    async openHost(): Promise<TerminalRecord> {
      const request = { tabId: TAB, lane: 'manual', purpose: 'workspace', ownerWindowId: WINDOW } as const;
      const result: TerminalSpawnResult = await manager.spawnTerminal(request);
      assert.ok(result.ok, JSON.stringify(result));
      const record = manager.liveRecord(result.session, WINDOW)!;
      // The spawn returns before the shell has shown its prompt. Waiting here lets a test run a
      // command straight away.
      await until(record, () => record.blocks.promptState() === 'ready');
      return record;
    },
    /** What the user is asked about. */
    approve: (input: ToolInput, sessionId = 's') =>
      runTool.approvalMemoryScope!(input, { cwd: project, sessionId }) as Promise<TerminalCommandScope>,
    // The scope is the one that approve gave for the same input; a test can pass a different one
    // to see how the tool treats it.
    run: async (input: ToolInput, scope: TerminalCommandScope, sessionId = 's') =>
      payloadOf(await runTool.execute(input, contextOf(sessionId, scope))),
    read: async (input: ToolInput, sessionId = 's') => payloadOf(await readTool.execute(input, contextOf(sessionId))),
    async close() {
      // The shells must be gone before their folders are deleted, as they could still write there.
      // Ten seconds replace the usual one, and rmSync retries when a file is still busy.
      await manager.shutdownTerminals(10_000);
      rmSync(base, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
