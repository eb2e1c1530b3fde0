import { lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { policyHomeAnchors } from '../../shell-analysis/paths/homes.ts';
import { secretKeyFilePaths } from '../../shell-analysis/paths/secret-key-files.ts';
import { applicationHome, createSensitivePathMatcher } from '../../shell-analysis/paths/sensitive-matcher.ts';
import { SENSITIVE_HOME_LOCATIONS } from '../../shell-analysis/paths/sensitive-table.ts';

// What stays closed to every confined process: the places of secrets, from the table that also judges command lines and
// file tools, and the application's own folder but for the parts that agents work in.

const exists = (path: string): boolean => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

function locations(): string[] {
  const homes = policyHomeAnchors();
  const rows = SENSITIVE_HOME_LOCATIONS.flatMap(({ anchor, segments }) => {
    if (anchor === 'qor-home') return []; // closed as a whole
    return (anchor === 'root' ? ['/'] : homes).map((base) => join(base, ...segments));
  });
  return [applicationHome(), ...homes.map((home) => join(home, '.qor')), ...secretKeyFilePaths(), ...rows];
}

/** Only what is there: a cover over nothing would leave an empty file behind. */
export const getDefaultSensitiveReadDenyPaths = (): string[] => [...new Set(locations())].filter(exists);

/** Programs run what these say when their user next opens a shell or logs in. */
const STARTUP_FILES = [
  ...['.zshenv', '.zprofile', '.zshrc', '.zlogin', '.zlogout', '.bash_profile', '.bash_login', '.bashrc'],
  ...['.bash_logout', '.profile', '.config', 'Library/LaunchAgents'],
];

export const getDefaultSensitiveWriteDenyPaths = (): string[] =>
  [
    ...new Set([
      ...locations(),
      ...policyHomeAnchors().flatMap((home) => STARTUP_FILES.map((name) => join(home, name))),
    ]),
  ].filter(exists);

/** Why no ordinary grant opens a path, or nothing. */
export const protectedReadDenyCovering = (path: string): string | undefined =>
  createSensitivePathMatcher('read', false)(path) ?? undefined;

export interface ShellReadPolicy {
  readonly allowRead: readonly string[];
  readonly denyRead: readonly string[];
}

/** What a command may read: all but secrets, and in the application's folder what is meant for agents. */
export function getBuiltinShellReadPolicy(): ShellReadPolicy {
  const home = applicationHome();
  const isClosed = createSensitivePathMatcher('read', false);
  const open = exists(home)
    ? readdirSync(home)
        .map((name) => join(home, name))
        .filter((path) => isClosed(path) === null)
    : [];
  return { allowRead: open, denyRead: getDefaultSensitiveReadDenyPaths() };
}

/** Where shortened conversations keep what was cut. */
const SESSION_STORES = ['sessions', 'side-chat/sessions', 'sub-agents/sessions'];

/** With what belongs to the conversation of the command. */
export function getBuiltinShellSessionReadPolicy(
  sessionId: string | undefined,
): ShellReadPolicy & { readonly floorPierces: readonly string[] } {
  const { allowRead, denyRead } = getBuiltinShellReadPolicy();
  const own =
    sessionId === undefined
      ? []
      : SESSION_STORES.map((store) => join(applicationHome(), store, sessionId, 'truncated')).filter(exists);
  return { allowRead: [...allowRead, ...own], denyRead, floorPierces: own };
}
