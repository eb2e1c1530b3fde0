/*
 * Lists recent denials and standing grants for connections, and revokes one grant at a time. A
 * request to revoke first becomes an exact grant in readGrant or is refused with a code that names
 * the wrong part; only then is the store asked, which also gets the function that closes
 * connections. What the stores throw becomes a failure with its own code, so a window can tell an
 * unreadable store from an empty one.
 */
import type { EgressDenial } from '../../../contract/types/permissions.ts';
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { TERMINAL_TAB_ID } from '../../permissions/approval/request-rules.ts';
import {
  type GrantToRevoke,
  listEgressGrants,
  revokeEgressGrant,
} from '../../permissions/network/egress-grant-store.ts';
import { NETWORKS } from '../../permissions/rules/grants-file.ts';
import { readRecentSandboxEgressDenials, type SandboxEgressDenyEntry } from '../../sandbox/egress/audit-sink.ts';
import { closeEgressConnections } from '../../sandbox/sandbox-stage.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';

// Where commands were kept from connecting to, and where they may connect to without another question.

const fail = (error: string, message: string): IpcFailure => ({ ok: false, error, message });
const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

export function registerEgressHandlers({ handle, auditLogger }: PermissionsDomainContext): void {
  handle(PERMISSIONS.egressDenialsRecent, {}, async () => {
    try {
      // A plain array on success but an object with ok false on failure, so the caller has to tell
      // the two apart.
      return (await readRecentSandboxEgressDenials()).map(denialOf);
    } catch (error) {
      return fail('egress-denials-unreadable', errorMessageOf(error));
    }
  });

  handle(PERMISSIONS.egressGrantsList, {}, async () => {
    try {
      return { ok: true, grants: await listEgressGrants() };
    } catch (error) {
      return fail('egress-grant-store-unreadable', errorMessageOf(error));
    }
  });

  handle(PERMISSIONS.egressGrantRevoke, { intent: 'payload' }, async (_sender, request) => {
    const grant = readGrant(request);
    if ('error' in grant) return grant;
    try {
      const { removed, closed } = await revokeEgressGrant(grant, closeEgressConnections);
      const { scope, host, port } = grant;
      // The order of the keys is the order in the log line. A session grant has no origin and is
      // logged as "scope=session host=a.test port=443 removed=true closedConnections=0".
      const facts = { scope, ...('origin' in grant && { origin: grant.origin }), host, port, removed };
      const output = Object.entries({ ...facts, closedConnections: closed }).map(([name, value]) => `${name}=${value}`);
      auditLogger?.log({
        timestamp: new Date().toISOString(),
        sessionId: 'settings',
        type: 'approval',
        output: ['[egress-grant:revoke]', ...output].join(' '),
      });
      // The row is logged before this, so a revocation that found nothing leaves one too, with
      // removed=false.
      return removed ? { ok: true } : fail('not-found', 'revoke: no such grant');
    } catch (error) {
      return fail('egress-grant-store-unreadable', errorMessageOf(error));
    }
  });
}

/**
 * A denial without a port shows the host alone; with port 443 the target reads "a.test:443".
 */
const denialOf = ({ timestamp, invocation, deny }: SandboxEgressDenyEntry): EgressDenial => ({
  timestamp,
  target: deny.port === null ? deny.host : `${deny.host}:${deny.port}`,
  source: invocation,
  deny: { reason: deny.reason },
});

/** Exactly one grant: what names it in one scope is a mistake in another. */
function readGrant(request: Readonly<Record<string, unknown>>): GrantToRevoke | IpcFailure {
  const { scope, host, port, network, projectRoot, sessionId, tabId, origin } = request;
  const refuse = (what: string, message: string) => fail(`invalid-egress-grant-${what}`, `revoke: ${message}`);

  // The network class may be left out; one that is given has to be known.
  if (network !== undefined && !NETWORKS.includes(network)) return refuse('destination', 'invalid network class');
  if (scope !== 'session' && scope !== 'tab' && scope !== 'project' && scope !== 'always') {
    return refuse('scope', 'scope must be session, tab, project or always');
  }
  if (!isText(host) || !Number.isInteger(port)) return refuse('destination', 'host and port are required');
  // This check and the next two have two sides: in its own scope the name must be there, in
  // another it must be absent. Scope "session" with a projectRoot is refused, because silently
  // dropping the extra name would hide that the request contradicts itself.
  if (scope === 'project' ? typeof projectRoot !== 'string' : projectRoot !== undefined) {
    return refuse('project', 'a project grant names its projectRoot, no other grant does');
  }
  if (scope === 'session' ? !isText(sessionId) : sessionId !== undefined) {
    return refuse('session', 'a session grant names its sessionId, no other grant does');
  }
  if (scope === 'tab' ? !isText(tabId) || !TERMINAL_TAB_ID.test(tabId) : tabId !== undefined) {
    return refuse('tab', 'a tab grant names its terminal tabId, no other grant does');
  }
  // Session and tab grants carry no origin, so undefined is the one value they allow, while the
  // other two scopes refuse it. The scope was checked above, so the lookup finds a list.
  const origins: unknown[] = {
    session: [undefined],
    tab: [undefined],
    project: ['shell'],
    always: ['shell', 'terminal'],
  }[scope];
  if (!origins.includes(origin)) {
    return refuse(
      'origin',
      'a project or always grant names its origin (shell, or terminal for always), no other grant does',
    );
  }
  // Undefined names are dropped and not kept as keys, which the "in" test for the origin in the
  // log line relies on.
  const named = Object.entries({ projectRoot, sessionId, tabId, origin, network }).filter(
    ([, value]) => value !== undefined,
  );
  return { scope, host, port, ...Object.fromEntries(named) } as GrantToRevoke;
}
