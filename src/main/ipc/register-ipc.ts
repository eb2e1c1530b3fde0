import type { ServiceMap } from '../composition/service-map.ts';
import { type DomainRegistration, domains as builtDomains } from './domains.ts';
import { bindAuditLoggerSession } from './guards.ts';
import { createIpc, type Ipc, type IpcNeeds } from './handle.ts';

/** What every domain receives: the application's services, its windows, and `handle`. Built once, changed by nobody. */
export interface IpcHandlerContext
  extends Readonly<ServiceMap>, Ipc, Pick<IpcNeeds, 'getMainWindow' | 'getAppWindows'> {}

/** What the marketplace domain lends to others. Requests come only after every domain registered, so they find it. */
export interface GitMarketplaceHandle {
  getService(): unknown;
  settingsChanged(): void;
  packageTransactionsIdle(): boolean;
}

/** Filled by the domain that owns the member, read by those after it and by every request. */
export interface DomainLinks {
  loadInstalledContent?: () => Promise<unknown>;
  gitMarketplace?: GitMarketplaceHandle;
}

// The order of registration. "installedContent" comes before the two that share its loader.
export const DOMAIN_ORDER = [
  'settings',
  'onboarding',
  'chat',
  'sideChat',
  'plugins',
  'mcp',
  'prompts',
  'homeDocs',
  'usage',
  'llm',
  'memory',
  'starred',
  'feedback',
  'agents',
  'skills',
  'installedContent',
  'pluginStudio',
  'gitRuntime',
  'gitMarketplace',
  'audit',
  'diagnostics',
  'security',
  'permissions',
  'judge',
  'window',
  'routines',
  'sessionTasks',
  'sessionGoal',
  'app',
  'update',
  'bootstrap',
  'runtime',
  'notification',
  'telemetry',
  'shell',
  'host',
  'workApprovals',
  'alerts',
  'workBoard',
  'preview',
  'documentEngine',
  'workspace',
  'nativeMenus',
  'attach',
  'terminal',
  'browser',
  'browserWorkspace',
  'surface',
  'remoteA2a',
  'tailnetSharing',
  'tailnetObserver',
  'telegramConnection',
  'development',
] as const;
export type DomainName = (typeof DOMAIN_ORDER)[number];

/** Services that the registration itself uses. Each is absent until its subsystem is there. */
interface OwnNeeds {
  auditLogger?: IpcNeeds['auditLogger'];
  conversationLoop?: { getSessionId(): string | undefined };
  mcpManager?: { setPackageTransactionProbe(isIdle: () => boolean): void };
}

export interface IpcRegistration extends Pick<IpcNeeds, 'messages' | 'getMainWindow' | 'isTrustedChrome'> {
  readonly services: Readonly<ServiceMap>;
  readonly getAppWindows?: IpcNeeds['getAppWindows'];
  readonly isProduction: boolean;
  readonly domains?: Partial<Record<DomainName, DomainRegistration>>;
}

/** Registers all handler domains, once, after the services exist. A domain that throws stops those after it. */
export function registerIpcHandlers(registration: IpcRegistration): Pick<DomainLinks, 'gitMarketplace'> {
  const { services, getMainWindow, domains = builtDomains } = registration;
  const mainWindowAlone = () => [getMainWindow()].filter((window) => window !== undefined);
  const { getAppWindows = mainWindowAlone } = registration;
  const own: OwnNeeds = services as object;

  const { auditLogger, conversationLoop } = own;
  if (auditLogger) bindAuditLoggerSession(auditLogger, () => conversationLoop?.getSessionId());

  const ipc = createIpc({ ...registration, getAppWindows, auditLogger });
  // Descriptors instead of values: some services come late and are read through accessors.
  const context = Object.freeze(
    Object.defineProperties(
      { ...ipc, getMainWindow, getAppWindows },
      Object.getOwnPropertyDescriptors(services),
    ) as IpcHandlerContext,
  );

  const links: DomainLinks = {};
  own.mcpManager?.setPackageTransactionProbe(() => links.gitMarketplace?.packageTransactionsIdle() ?? true);
  for (const name of DOMAIN_ORDER) {
    if (name !== 'development' || !registration.isProduction) domains[name]?.(context, links);
  }
  return { gitMarketplace: links.gitMarketplace };
}
