import type { DomainLinks, DomainName, IpcHandlerContext } from './register-ipc.ts';

export type DomainRegistration = (context: IpcHandlerContext, links: DomainLinks) => void;

/**
 * Which function registers which domain: one line each, for example `alerts: registerAlertsIpc`.
 * Requests of a domain without a line are rejected.
 */
export const domains: Partial<Record<DomainName, DomainRegistration>> = {};
