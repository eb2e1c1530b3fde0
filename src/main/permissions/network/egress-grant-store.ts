/*
 * Keeps the user's lasting answers about network connections and finds, records and revokes them.
 * Grants for a session or a tab live in memory; those for a project or for good go to one JSON
 * file, which is read anew when it is needed and changed only under a lock. The store also
 * remembers which invocation tokens a grant was found for, so that revoking it can end their
 * connections. One shared store hears of released invocations and drops their tokens and tab
 * grants.
 */
import { join } from 'node:path';
import type { EgressScope } from '../../../shared/approval.ts';
import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { withFileLock } from '../../files/file-lock.ts';
import { readTrustedConfigFile } from '../../home/trust/config-trust.ts';
import { CONFIG_TRUST_FILES } from '../../home/trust/config-trust-items.ts';
import { writeTrustedConfigFile } from '../../home/trust/config-trust-write.ts';
import { qorHome } from '../../home/qor-home.ts';
import { createLogger } from '../../logging/logger.ts';
import { emitSandboxAudit } from '../../sandbox/egress/audit-sink.ts';
import {
  type DroppedGrant,
  parseProjectGrantsFile,
  type ProjectGrantsFile,
  type StoredNetworkGrant,
} from '../rules/grants-file.ts';
import { findProjectRoot } from '../rules/project-root.ts';
import type { EgressDestination, NetworkClass } from './egress-decision.ts';
import { type EgressOwner, onEgressInvocationReleased } from './egress-invocations.ts';

// Answers about the network that hold for longer than one connection. Each names one host and one port.

const log = createLogger('egress-ask');

interface Granted extends EgressDestination {
  readonly network: NetworkClass;
  readonly grantedAt: string;
}

export type EgressGrant =
  | (Granted & { readonly scope: 'session'; readonly sessionId: string })
  | (Granted & { readonly scope: 'tab'; readonly tabId: string })
  | StoredNetworkGrant;

/** For whom a grant is looked up or made. */
export interface GrantSubject {
  readonly token: string;
  readonly sessionId?: string;
  readonly tabId?: string;
  readonly projectRoot?: string;
  readonly origin: 'shell' | 'terminal';
}

/**
 * `network` may be left out and then means 'public'. `origin` is part of the key, so an 'always'
 * grant of a shell and one of a terminal are revoked separately.
 */
export type GrantToRevoke = EgressDestination & { readonly network?: NetworkClass } & (
    | { readonly scope: 'session'; readonly sessionId: string }
    | { readonly scope: 'tab'; readonly tabId: string }
    | { readonly scope: 'project'; readonly origin: 'shell'; readonly projectRoot: string }
    | { readonly scope: 'always'; readonly origin: 'shell' | 'terminal' }
  );

export const egressGrantFilePath = (): string => join(qorHome(), CONFIG_TRUST_FILES.egressGrants);

/** Nothing for an extension: it has a list, and is never asked about. */
export function grantSubject(token: string, owner: EgressOwner): GrantSubject | undefined {
  switch (owner.kind) {
    case 'shell': {
      const { sessionId, workspaceRoot } = owner.context;
      // Without a project root the subject carries none; then no project grant covers it, and none
      // can be recorded for it.
      const projectRoot = egressProjectRoot(workspaceRoot);
      return {
        token,
        origin: 'shell',
        ...(sessionId !== undefined && { sessionId }),
        ...(projectRoot !== undefined && { projectRoot }),
      };
    }
    case 'terminal':
      return { token, origin: 'terminal', sessionId: owner.sessionId, tabId: owner.tabId };
    case 'worker':
      return undefined;
  }
}

export const egressProjectRoot = (folder: string | undefined): string | undefined =>
  folder === undefined ? undefined : findProjectRoot(folder);

export class EgressGrantStore {
  readonly #path: string;
  #live: Exclude<EgressGrant, StoredNetworkGrant>[] = [];
  /** Whose connections a grant let pass: they end with it. */
  readonly #users = new Map<string, Set<string>>();

  constructor(path: string = egressGrantFilePath()) {
    this.#path = path;
  }

  listSession(): EgressGrant[] {
    return this.#live.filter(({ scope }) => scope === 'session');
  }

  listTab(): EgressGrant[] {
    return this.#live.filter(({ scope }) => scope === 'tab');
  }

  /** Throws for a file that can't be understood. */
  async listPersistent(): Promise<readonly StoredNetworkGrant[]> {
    // `droppedLegacy` is filled when an older file held grants that are not carried over.
    // Rewriting leaves them out, and the reports follow only after the write has succeeded.
    const { grants, droppedLegacy } = this.#read();
    if (droppedLegacy.length === 0) return grants;
    await this.#change((current) => current); // written in its new form, so that it is told only once
    for (const dropped of droppedLegacy) reportDrop(dropped);
    return grants;
  }

  async find(subject: GrantSubject, to: EgressDestination, network: NetworkClass): Promise<EgressGrant | undefined> {
    const covers = (grant: EgressGrant) =>
      grant.host === to.host && grant.port === to.port && grant.network === network && reaches(grant, subject);
    // Memory first; the file is read only if nothing there matches. It is read at each such
    // lookup, so a grant that another store has saved or removed counts at once.
    const grant = this.#live.find(covers) ?? (await this.listPersistent()).find(covers);
    if (grant) {
      // Filed under `keyOf` and not under the object, because grants from the file are new objects
      // at each read.
      const users = this.#users.get(keyOf(grant)) ?? new Set();
      this.#users.set(keyOf(grant), users.add(subject.token));
    }
    return grant;
  }

  /**
   * An answer of 'once' is not kept, nor one whose session, tab or project root the subject lacks:
   * nothing is recorded and nothing is thrown.
   */
  async record(
    subject: GrantSubject,
    { host, port }: EgressDestination,
    network: NetworkClass,
    scope: EgressScope,
  ): Promise<void> {
    const granted = { host, port, network, grantedAt: new Date().toISOString() };
    const { sessionId, tabId, projectRoot, origin } = subject;
    if (scope === 'session' && sessionId !== undefined) this.#add({ scope, ...granted, sessionId });
    else if (scope === 'tab' && tabId !== undefined) this.#add({ scope, ...granted, tabId });
    else if (scope === 'project' && projectRoot !== undefined) {
      await this.#store({ scope, origin: 'shell', projectRoot, ...granted });
    } else if (scope === 'always') await this.#store({ scope, origin, ...granted });
  }

  async revoke(request: GrantToRevoke): Promise<{ removed: boolean; tokens: readonly string[] }> {
    const { network = 'public' } = request;
    const key = keyOf({ ...request, network, grantedAt: '' } as EgressGrant);
    const isMeant = (grant: EgressGrant) => keyOf(grant) === key;
    let removed = this.#live.some(isMeant);
    this.#live = this.#live.filter((grant) => !isMeant(grant));
    if (request.scope === 'project' || request.scope === 'always') {
      await this.#change((grants) => {
        // Worked out under the lock from the current file. This replaces the value from memory,
        // which is false for these scopes because `#live` never holds them.
        removed = grants.some(isMeant);
        return grants.filter((grant) => !isMeant(grant));
      });
    }
    const tokens = [...(this.#users.get(key) ?? [])];
    this.#users.delete(key);
    return { removed, tokens };
  }

  releaseSessions(isEnded: (sessionId: string) => boolean): void {
    this.#live = this.#live.filter((grant) => grant.scope !== 'session' || !isEnded(grant.sessionId));
  }

  releaseTab(tabId: string): void {
    this.#live = this.#live.filter((grant) => grant.scope !== 'tab' || grant.tabId !== tabId);
  }

  /**
   * Removing the current entry while a Map is being walked is allowed. A key without users goes
   * too, so that the map doesn't keep growing with old grants.
   */
  releaseToken(token: string): void {
    for (const [key, users] of this.#users) if (users.delete(token) && users.size === 0) this.#users.delete(key);
  }

  /**
   * A new answer replaces an equal grant, which leaves one entry per key with the newest
   * `grantedAt`.
   */
  #add(grant: Exclude<EgressGrant, StoredNetworkGrant>): void {
    this.#live = [...this.#live.filter((each) => keyOf(each) !== keyOf(grant)), grant];
  }

  #store(grant: StoredNetworkGrant): Promise<void> {
    return this.#change((grants) => [...grants.filter((each) => keyOf(each) !== keyOf(grant)), grant]);
  }

  /**
   * Reading, changing and writing happen under one lock, so two changes at once can't overwrite
   * each other's grants. `change` must therefore work on the list it is given, not on one read
   * earlier.
   */
  #change(change: (grants: readonly StoredNetworkGrant[]) => readonly StoredNetworkGrant[]): Promise<void> {
    return withFileLock(this.#path, () => {
      const text = `${JSON.stringify({ version: 2, grants: change(this.#read().grants) }, null, 2)}\n`;
      writeTrustedConfigFile(this.#path, 'save a network grant', text);
    });
  }

  #read(): ProjectGrantsFile {
    // Content counts only with the status 'trusted'. Any other status gives no grants, just like
    // an empty file, whereas text that can't be understood throws.
    const file = readTrustedConfigFile(this.#path);
    const text = file.status === 'trusted' ? file.bytes.toString('utf8') : '';
    return text.trim() === ''
      ? { version: 2, grants: [], droppedLegacy: [] }
      : parseProjectGrantsFile(this.#path, text);
  }
}

/**
 * Tells whom a grant covers; host, port and network are compared by the caller. Session and
 * project need the origin 'shell', because the subject of a terminal carries a session id too. A
 * shell has no tab id and so matches no tab grant.
 */
function reaches(grant: EgressGrant, { sessionId, tabId, projectRoot, origin }: GrantSubject): boolean {
  switch (grant.scope) {
    case 'session':
      return origin === 'shell' && grant.sessionId === sessionId;
    case 'tab':
      return grant.tabId === tabId;
    case 'project':
      return origin === 'shell' && grant.projectRoot === projectRoot;
    case 'always':
      return grant.origin === origin;
  }
}

function keyOf(grant: EgressGrant): string {
  const { scope, host, port, network } = grant;
  // An 'always' grant is recorded without a project root, which JSON writes as null:
  // ["always","a.test",443,"public",["shell",null]]. `grantedAt` stays out, so the same answer
  // given twice has the same key.
  const whose =
    'sessionId' in grant ? grant.sessionId : 'tabId' in grant ? grant.tabId : [grant.origin, grant.projectRoot];
  return JSON.stringify([scope, host, port, network, whose]);
}

function reportDrop({ host, port, workspaceRoot, projectRoot }: DroppedGrant): void {
  log.warn(
    '[egress] a v1 "This workspace" network grant made inside a repository was dropped by the grant-file migration; it will be asked again',
  );
  const mask = (text: string) => maskSensitiveData(text).masked;
  emitSandboxAudit({
    timestamp: new Date().toISOString(),
    entryKind: 'egress-grant-migration',
    action: 'dropped',
    destination: { host: mask(host), port },
    workspaceRoot: mask(workspaceRoot),
    projectRoot: mask(projectRoot),
  }).catch((error: unknown) => log.warn('[egress] grant migration audit write failed: %s', errorMessageOf(error)));
}

let store: EgressGrantStore | undefined;

/** Of this host, from its first use on. */
export function egressGrantStore(): EgressGrantStore {
  if (store) return store;
  // Built and hooked up only once, so a release reaches one store. The grants of a tab end when a
  // terminal invocation with that tab id is released.
  const built = (store = new EgressGrantStore());
  onEgressInvocationReleased(({ token, owner }) => {
    built.releaseToken(token);
    if (owner.kind === 'terminal') built.releaseTab(owner.tabId);
  });
  return built;
}

export async function listEgressGrants(): Promise<readonly EgressGrant[]> {
  const grants = egressGrantStore();
  return [...grants.listSession(), ...grants.listTab(), ...(await grants.listPersistent())];
}

/** Also ends the connections that it let pass. */
export async function revokeEgressGrant(
  request: GrantToRevoke,
  closeConnections: (tokens: ReadonlySet<string>, to: EgressDestination) => number,
): Promise<{ removed: boolean; closed: number }> {
  // The grant goes first and the connections after it, so a program that connects again no longer
  // finds it.
  const { removed, tokens } = await egressGrantStore().revoke(request);
  const { host, port } = request;
  return { removed, closed: tokens.length > 0 ? closeConnections(new Set(tokens), { host, port }) : 0 };
}

/**
 * Doesn't build a store: without one there are no session grants to end.
 */
export const releaseEgressSessions = (isEnded: (sessionId: string) => boolean): void => store?.releaseSessions(isEnded);
