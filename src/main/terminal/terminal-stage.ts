/*
 * Connects the terminals with the rest of the application. Events of the manager go out to the
 * window that owns the shell, and agent shells are started in the sandbox. A window that closes
 * and a session scope that is released end the terminals that depend on them. The tools of the
 * agents share one set of services, which finds the window and the terminal of a conversation.
 */
import { CHANNELS } from '../../contract/app-contract.ts';
import { isTerminalTabId } from '../../shared/main-layout.ts';
import { terminalFileEvidence } from '../checkpoints/terminal-evidence.ts';
import { type BootstrapContext, need } from '../composition/service-map.ts';
import { emit } from '../ipc/handle.ts';
import { approvalSurfaces } from '../permissions/approval/approval-surfaces.ts';
import { onAppWindowClosed } from '../windows/app-windows.ts';
import { isContained, spawnAgentTerminalPty } from './agent-lane.ts';
import { ConversationTerminals } from './conversation-terminals.ts';
import { TerminalManager } from './terminal-manager.ts';
import { createTerminalReadTool } from './tools/terminal-read.ts';
import { createTerminalRunTool } from './tools/terminal-run.ts';
import type { CommandMismatch, TerminalToolServices } from './tools/terminal-tool-services.ts';

export interface TerminalServices {
  terminals: TerminalManager;
  terminalFileEvidence: typeof terminalFileEvidence;
}

export function startTerminals(context: BootstrapContext): TerminalServices {
  const { sessionScopeReleases, updateApprovalSurface } = need(
    context,
    'sessionScopeReleases',
    'updateApprovalSurface',
  );
  const windows = () => context.desktop?.getAppWindows() ?? [];
  // Looked up anew for each event, because a window may have closed since its shell was started.
  const windowOf = (id: number) => windows().find((window) => window.id === id);
  const manager = new TerminalManager({
    events: {
      data: (windowId, event) => emit(windowOf(windowId), CHANNELS.terminal.data, event),
      exit: (windowId, event) => emit(windowOf(windowId), CHANNELS.terminal.exit, event),
      control: (windowId, event) => emit(windowOf(windowId), CHANNELS.terminal.controlChanged, event),
    },
    agentLanes: {
      isContained,
      async spawn(spawn, sessionId) {
        // A request may come before the sandbox has been set up, so the spawn waits for it.
        await context.sandboxReady?.();
        return spawnAgentTerminalPty(spawn, sessionId);
      },
    },
  });
  const conversations = new ConversationTerminals({ manager, isContained, updateApprovalSurface });
  sessionScopeReleases.push((isEnded) => conversations.endConversationTerminals(isEnded));
  // The manager ends the manual tabs of the window; those of conversations are left to the second
  // call.
  onAppWindowClosed(({ id }) => {
    manager.releaseWindowTerminals(id);
    conversations.releaseWindow(id);
  });
  const windowShowing = (sessionId: string) => {
    const page = approvalSurfaces.resolve(sessionId);
    return windows().find(({ contents }) => contents.id === page?.id)?.id;
  };
  const services: TerminalToolServices = {
    ...{ manager, conversations },
    windowOf: windowShowing,
    // What the window shows now outranks what was saved. If it shows the conversation in something
    // other than a terminal, the answer is undefined and the metadata is not asked.
    boundTerminal: (sessionId) => {
      const windowId = windowShowing(sessionId);
      const surface = windowId && context.browserTabAuthority?.conversationSurface(windowId, sessionId);
      if (surface) return surface.kind === 'terminal' ? surface.tabId : undefined;
      // It is written down with the end of the first turn.
      const { paneTabId, archivedAt } = context.sideChatMemoryManager?.sessions.loadSessionMetadata(sessionId) ?? {};
      // An archived conversation no longer has a claim to its tab, and a pane may hold something
      // that is no terminal.
      return paneTabId && !archivedAt && isTerminalTabId(paneTabId) ? paneTabId : undefined;
    },
    auditMismatch: (mismatch) => auditMismatch(context, mismatch),
  };
  // Without a window there is nobody whom a terminal could belong to.
  if (context.mode === 'desktop') {
    context.toolRegistry?.registerBatch([
      createTerminalReadTool(() => services),
      createTerminalRunTool(() => services),
    ]);
  }
  return { terminals: manager, terminalFileEvidence };
}

function auditMismatch({ auditLogger }: BootstrapContext, { sessionId, ...mismatch }: CommandMismatch): void {
  // The session id goes into its own field of the entry, so it is left out of the JSON text.
  const input = JSON.stringify({ event: 'terminal-command-mismatch', ...mismatch });
  auditLogger?.log({ timestamp: new Date().toISOString(), sessionId, type: 'warn', input });
}
