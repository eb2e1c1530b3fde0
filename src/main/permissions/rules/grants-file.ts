/*
 * Turns the JSON text of stored network grants into a validated version 2 structure, or throws a
 * GrantsFileError. The file's outer shape is checked first, then its grants in order, where a
 * version 1 grant is rewritten to the version 2 form before it meets the same field checks as the
 * others. One bad grant refuses the whole file, so a caller gets no partial list. Only version 1
 * files then go through the project lookup, which splits their grants into kept and dropped.
 */
import { isAbsolute, resolve } from 'node:path';
import { CodedError } from '../../../shared/coded-error.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { displayPath } from '../../home/display-path.ts';
import { isPort } from './host-pattern.ts';
import { describeJsonParseError } from './json-position.ts';
import { canonicalHost } from './canonical-host.ts';
import { findProjectRoot } from './project-root.ts';

// The destinations that the user opened to commands and terminals beyond one conversation, each one host and one port.

export interface StoredNetworkGrant {
  readonly scope: 'project' | 'always';
  /** Whose connection earned it. */
  readonly origin: 'shell' | 'terminal';
  /**
   * Present exactly when scope is project; the parser refuses the other combinations.
   */
  readonly projectRoot?: string;
  readonly host: string;
  readonly port: number;
  /**
   * A grant without this field is read as public, so a parsed grant has a value here.
   */
  readonly network: 'public' | 'local' | 'unverified';
  readonly grantedAt: string;
}

/** An older grant for a folder that has turned out to be a part of a project: it will be asked again. */
export interface DroppedGrant {
  readonly host: string;
  readonly port: number;
  readonly workspaceRoot: string;
  readonly projectRoot: string;
}

export interface ProjectGrantsFile {
  /**
   * Also 2 for a file that was read as version 1, since its grants have been upgraded by then.
   */
  readonly version: 2;
  readonly grants: readonly StoredNetworkGrant[];
  readonly droppedLegacy: readonly DroppedGrant[];
}

export class GrantsFileError extends CodedError {
  constructor(filePath: string, detail: string) {
    super('grants-file-unreadable', `${displayPath(filePath)}: ${detail}`);
    this.name = 'GrantsFileError';
  }
}

/**
 * A key outside this list refuses the grant. As workspaceRoot is not in it, a version 1 always
 * grant that carries one is refused too.
 */
const GRANT_KEYS = ['scope', 'origin', 'projectRoot', 'host', 'port', 'network', 'grantedAt'];
/**
 * Typed as unknown so that includes takes an unchecked value, while satisfies still makes the
 * compiler reject an entry that is not a network class.
 */
export const NETWORKS: readonly unknown[] = ['public', 'local', 'unverified'] satisfies StoredNetworkGrant['network'][];

export function parseProjectGrantsFile(filePath: string, text: string): ProjectGrantsFile {
  const refuse = (detail: string) => new GrantsFileError(filePath, detail);
  let file: unknown;
  try {
    file = JSON.parse(text);
  } catch (error) {
    throw refuse(describeJsonParseError(error, text));
  }
  if (!isRecord(file)) throw refuse('not an object');
  const { version, grants, ...others } = file;
  // Checked before the version, so a version 3 file with an extra field x reports the field x and
  // not its version.
  const [unknown] = Object.keys(others);
  if (unknown !== undefined) throw refuse(`unknown field ${unknown}`);
  if (version !== 1 && version !== 2) throw refuse(`unsupported version ${JSON.stringify(version)}`);
  if (!Array.isArray(grants)) throw refuse('grants is not an array');
  const parsed = grants.map((grant: unknown, index) => {
    const fail = (problem: string) => refuse(`grants[${index}] ${problem}`);
    return parseProjectGrant(version === 1 ? upgradeV1ProjectGrant(grant, fail) : grant, fail);
  });
  // Version 2 grants are returned without a look at the disk; their projectRoot is taken as
  // stored.
  if (version === 2) return { version, grants: parsed, droppedLegacy: [] };
  const droppedLegacy = parsed.flatMap((grant) => dropOf(grant) ?? []);
  return { version: 2, grants: parsed.filter((grant) => !dropOf(grant)), droppedLegacy };
}

/**
 * Expects an upgraded grant, whose projectRoot still holds the old workspaceRoot. With a project
 * at /a, a grant for /a/src is dropped and one for /a stays. Always grants stay, as do folders for
 * which no project root is found.
 */
function dropOf({ host, port, projectRoot: workspaceRoot }: StoredNetworkGrant): DroppedGrant | undefined {
  const projectRoot = workspaceRoot === undefined ? undefined : findProjectRoot(workspaceRoot);
  if (workspaceRoot === undefined || projectRoot === undefined || projectRoot === workspaceRoot) return undefined;
  return { host, port, workspaceRoot, projectRoot };
}

type Fail = (problem: string) => GrantsFileError;

/** Once a grant was for a folder, and not for the project around it. */
function upgradeV1ProjectGrant(grant: unknown, fail: Fail): unknown {
  // Passed on unchanged, so that parseProjectGrant reports it as not an object.
  if (!isRecord(grant)) return grant;
  if (Object.hasOwn(grant, 'projectRoot')) throw fail('has v2 field projectRoot in a v1 file');
  if (grant.scope === 'project') throw fail('has v2 scope project in a v1 file');
  if (grant.scope !== 'workspace') return grant;
  // A missing workspaceRoot becomes an undefined projectRoot, which parseProjectGrant then
  // refuses.
  const { workspaceRoot: projectRoot, ...others } = grant;
  return { ...others, scope: 'project', projectRoot };
}

export function parseProjectGrant(grant: unknown, fail: Fail): StoredNetworkGrant {
  if (!isRecord(grant)) throw fail('is not an object');
  const unknown = Object.keys(grant).find((key) => !GRANT_KEYS.includes(key));
  if (unknown !== undefined) throw fail(`has unknown field ${unknown}`);
  // The default replaces only a missing network; an explicit null stays null and fails the check
  // below.
  const { scope, origin, projectRoot, host, port, network = 'public', grantedAt } = grant;
  if (scope !== 'project' && scope !== 'always') throw fail('has a scope that is neither project nor always');
  if (origin !== 'shell' && origin !== 'terminal') throw fail('has an origin that is neither shell nor terminal');
  if (scope === 'project') {
    if (origin !== 'shell') throw fail('is a project grant not made by a shell call');
    // Refuses instead of repairing: /a/../b resolves to /b, which differs from the stored text.
    // Roots can therefore be compared as plain strings, as dropOf does.
    if (typeof projectRoot !== 'string' || !isAbsolute(projectRoot) || resolve(projectRoot) !== projectRoot) {
      throw fail('is a project grant without an absolute, normalised projectRoot');
    }
  } else if (projectRoot !== undefined) throw fail('is an always grant with a projectRoot');
  if (typeof host !== 'string' || canonicalHost(host) !== host) throw fail('has a host that is not canonical');
  if (!isPort(port)) throw fail('has an invalid port');
  if (!NETWORKS.includes(network)) throw fail('has an invalid network class');
  if (typeof grantedAt !== 'string' || Number.isNaN(Date.parse(grantedAt))) throw fail('has an invalid grantedAt');
  return {
    scope,
    origin,
    ...(scope === 'project' && { projectRoot: projectRoot as string }),
    host,
    port,
    network: network as StoredNetworkGrant['network'],
    grantedAt,
  };
}
