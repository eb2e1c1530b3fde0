/*
 * Boots the application in headless mode and wraps it with two functions that open it to others: a
 * local API and a tailnet surface. Both work on the same conversation runtime and command port.
 * Whether either can start depends on what the booted modules bring, and this is looked up when
 * the function is called, not at boot.
 */
import { APP_VERSION } from '../release/app-version.ts';
import type { ApplicationServices } from '../composition/application-services.ts';
import { bootstrapApplication, type BootOptions } from '../composition/bootstrap.ts';
import type { HostServices } from '../composition/host-services.ts';
import type { HomeOutcome } from '../home/home-preconditions.ts';

// The application's services for a host that shows nothing, and what lets others reach its conversation.

export interface RemoteProject {
  root: string;
  name?: string;
}

/** What the remote surfaces and the agents' side bring as services; a host without them cannot be reached. */
interface RemoteServices {
  startLocalApi?(needs: Record<string, unknown>): Promise<{ port: number } | null | undefined>;
  startTailnetSurface?(needs: Record<string, unknown>): Promise<unknown>;
  createA2ALoopbackRuntime?(needs: {
    services: ApplicationServices;
    project: RemoteProject;
    appVersion: string;
    approveAgentAction: unknown;
  }): unknown;
}

export interface HeadlessServices {
  readonly services: ApplicationServices;
  readonly startLocalApi: () => Promise<{ port: number } | null | undefined>;
  readonly startTailnetSurface: () => Promise<void>;
}

/**
 * Stands for the window access that the local API is given: there is no main window, and the list
 * is empty.
 */
const noWindows = { getMainWindow: () => undefined, getAppWindows: () => [] };

export async function createHeadlessServices(
  projectRoot: string,
  host: HostServices,
  { homeOutcome, ...options }: BootOptions & { homeOutcome?: HomeOutcome } = {},
): Promise<HeadlessServices> {
  // The outcome of the home checks is taken out of the options and passed here, once whole and
  // once as its upgrade markers; the remaining options, such as modules, go to the bootstrap
  // separately.
  const givens = {
    host,
    projectRoot,
    mode: 'headless',
    homeOutcome,
    qorHomeDocUpgradeMarkers: homeOutcome?.upgradeMarkers,
  } as const;
  const services = await bootstrapApplication(givens, options);
  const { conversationLoop: loop, conversationSurfaceRuntime, conversationCommandPort } = services;
  // The cast adds optional members to the type and changes nothing in the object, so each of them
  // has to be checked before its use.
  const remote = services as ApplicationServices & RemoteServices;
  const conversation = { conversationSurfaceRuntime, conversationCommandPort };

  // Asked anew at each call, so it follows the session. A session without a project root falls
  // back to the folder it executes in, and an empty name is left out altogether.
  const currentProject = (): RemoteProject => {
    const name = loop.getSessionProjectName();
    return { root: loop.getSessionProjectRoot() ?? loop.getSessionExecutionCwd(), ...(name && { name }) };
  };
  return {
    services,
    startLocalApi: async () =>
      remote.startLocalApi?.({
        services,
        ...noWindows,
        ...conversation,
        // Runs only when the local API asks for the router, and gives undefined if no module
        // brings the agents' runtime.
        createA2ARouter: (approveAgentAction: unknown) =>
          remote.createA2ALoopbackRuntime?.({
            services,
            project: currentProject(),
            appVersion: APP_VERSION,
            approveAgentAction,
          }),
      }),
    async startTailnetSurface() {
      // Unlike the local API, a missing surface is an error here; the caller catches it and serves
      // on without it.
      if (!remote.startTailnetSurface) throw new Error('the private network surface is not part of this host');
      await remote.startTailnetSurface({
        encryption: host.encryption,
        ...conversation,
        // Passed as a function because the session can change while the surface is running.
        getCurrentConversationId: () => loop.getSessionId(),
        isConversationBusy: () => conversationSurfaceRuntime.activity.isBusy(),
        auditLogger: services.auditLogger,
      });
    },
  };
}
