/*
 * Wires the browser for agents: it builds one observation, registers the browser tools over the
 * same tab authority, and returns the observation to the caller. The session lookups are closures
 * that run again at each use, so they follow the current state of the context and its windows. The
 * action code loads on first demand, and its promise is then shared. Pictures pass through here on
 * their way to the tools, and are remembered for the tab as long as its document has not changed.
 */
import type { BootstrapContext } from '../composition/service-map.ts';
import { need } from '../composition/service-map.ts';
import { sessionHostContents } from '../ipc/chat/open-conversations.ts';
import { ObservationDaemon } from '../observation/observation-daemon.ts';
import { withToolApprovalWait } from '../tool-execution/ceiling.ts';
import { untilAborted } from '../tool-execution/until-aborted.ts';
import { appWindowById, appWindowOf } from '../windows/app-windows.ts';
import type { BrowserActions } from './actions/types.ts';
import { BrowserActionError, type BrowserTabAuthority } from './contracts.ts';
import type { BrowserGuests } from './guests/browser-guests.ts';
import { BrowserObservation } from './observation/browser-observation.ts';
import { pictureTab } from './observation/picture-tab.ts';
import { resolveSessionWindow } from './tabs/session-window.ts';
import { createBrowserTools } from './tools/browser-tools.ts';
import type { BrowserUploadDestination } from './uploads/upload-selection.ts';
import type { BrowserWorkspacePreview } from './workspace/tab-preview.ts';

interface AgentBrowserNeeds {
  readonly tabs: BrowserTabAuthority;
  readonly browserGuests: Pick<BrowserGuests, 'onDownload'>;
  readonly previews: Pick<BrowserWorkspacePreview, 'remember'>;
}

/** Gives agents the browser, and lets the user follow what they do there. */
export function startAgentBrowser(
  context: BootstrapContext,
  { tabs, browserGuests, previews }: AgentBrowserNeeds,
): BrowserObservation {
  const { toolRegistry, sessionScopeReleases } = need(context, 'toolRegistry', 'sessionScopeReleases');
  // Gives nothing when no page hosts the session; `windowOf` then passes on an undefined id
  // instead of failing.
  const hostOf = (sessionId: string) => {
    const page = sessionHostContents(sessionId);
    return page && appWindowOf(page.id);
  };
  // The runner is looked up at each call, so one that is set after startup is found too. Until
  // then the answer is undefined.
  const liveOriginSessionId = (sessionId: string) => context.subAgentRunnerRef?.fn?.liveOriginSessionId(sessionId);
  const windowOf = (sessionId: string) =>
    resolveSessionWindow(sessionId, { liveOriginSessionId, windowIdForHostedSession: (id) => hostOf(id)?.id });

  const observation = new BrowserObservation({ daemon: new ObservationDaemon(), tabs, windowOf, hostOf });
  browserGuests.onDownload(({ download }) => observation.observeDownload(download));
  sessionScopeReleases.push((isEnded) => observation.endSessions(isEnded));

  let actions: Promise<BrowserActions> | undefined;
  toolRegistry.registerBatch(
    createBrowserTools({
      ...{ tabs, windowOf, liveOriginSessionId },
      // The promise is kept, not its result: two calls that arrive during the import wait for the
      // same one.
      loadActions: () => (actions ??= loadActions(tabs)),
      async capturePreview(tab, signal) {
        // The document's number is copied before the wait. If the page goes from document 4 to 5
        // meanwhile, the comparison below fails and the old picture is not remembered for the new
        // document.
        const { guest, windowId, rendererTabId: tabId, documentId: documentGeneration } = tab;
        const preview = guest ? await pictureTab(guest, signal) : undefined;
        // Lists of tabs show it while the page is hidden.
        if (preview && tabId !== null && tab.documentId === documentGeneration)
          previews.remember(windowId, { tabId, documentGeneration, ...preview });
        // The tool gets the picture even when it was not remembered, and undefined when the tab
        // has no guest.
        return preview;
      },
    }),
  );
  return observation;
}

async function loadActions(tabs: BrowserTabAuthority): Promise<BrowserActions> {
  const { createBrowserActions } = await import('./actions/browser-actions.ts');
  return createBrowserActions({ tabs, pickFiles: pickUploadedFiles });
}

/** The user may take as long as they like: the call's clock stands still meanwhile. */
async function pickUploadedFiles({ windowId, multiple, signal }: BrowserUploadDestination): Promise<readonly string[]> {
  const window = appWindowById(windowId);
  // A window that no longer exists is refused like a hidden or minimized one, before any dialog
  // opens. The error's text goes to the agent as advice.
  if (!window?.visible || window.minimized) {
    throw new BrowserActionError(
      'window-hidden',
      'the window is hidden, so the user cannot pick files; ask them first',
    );
  }
  return withToolApprovalWait(() => untilAborted(signal, window.dialogs.openFiles({ multiple })));
}
