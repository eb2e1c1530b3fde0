/*
 * Works out the lists of what one command may read and write from its request, the user's settings
 * and the places that are closed by default. buildPerCommandSandboxCustomConfig makes the policy,
 * and withGitProtection then takes it and narrows it by what the repositories need, so they run in
 * that order. Entries pass through admit, which expands them and marks those without a pattern as
 * literal, while write roots are compared by their real paths. A write root that is dropped is
 * told in the notices; a request that contradicts itself or deny lists that grow too long throw
 * instead.
 */
import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import { t } from '../../../i18n/runtime.ts';
import { policyHomeAnchors } from '../../shell-analysis/paths/homes.ts';
import { applicationHome } from '../../shell-analysis/paths/sensitive-matcher.ts';
import type { FilesystemPolicy, PathEntry, PerCommandFilesystemRequest } from '../contracts.ts';
import type { GitControlPlan, NarrowedWriteRoot } from '../git/git-protection.ts';
import { type HeldPlaces, protectControlFolders } from './control-folders.ts';
import {
  getDefaultSensitiveReadDenyPaths,
  getDefaultSensitiveWriteDenyPaths,
  protectedReadDenyCovering,
} from './deny-lists.ts';

// What one confined process may read and write. It is worked out anew for each, from what is on the disk at that moment.

export type SandboxFilesystemSettings = Pick<
  PerCommandFilesystemRequest,
  'allowRead' | 'allowWrite' | 'denyRead' | 'denyWrite'
>;

export interface CommandPolicy {
  readonly filesystem: FilesystemPolicy;
  /**
   * These have no entry in denyWrite, which gets only those control folders that exist.
   */
  readonly absentFolders: readonly string[];
  /** Folders of the user among those that the command may write in. */
  readonly projectRoots: readonly string[];
  /** For whoever reads the output of the command. */
  readonly notices: readonly string[];
}

/** Beyond this the whole command line of the wrapper no longer fits. */
const SANDBOX_DENY_BYTE_LIMIT = 48 * 1024;

/**
 * For what is allowed, a list in the request replaces that of the settings. For what is denied,
 * the settings are added to the request.
 */
export function buildPerCommandSandboxCustomConfig(
  request: PerCommandFilesystemRequest,
  { settings, places }: { readonly settings: SandboxFilesystemSettings; readonly places: HeldPlaces },
): CommandPolicy {
  assertRestated(request);
  // Resolved like the roots below, or a link in either path would keep them from matching.
  const pierces = (request.floorPierces ?? []).map(realPath);
  const asked = admit(request.allowWrite ?? settings.allowWrite ?? [])
    .map(pathOf)
    .map(realPath);
  // A root inside a pierced folder skips the check for closed places. It is no project either, so
  // it gets no control folders.
  const writeRoots = [...new Set(asked)].filter((root) => isWithinAny(pierces, root) || closedRoot(root) === undefined);
  const projectRoots = writeRoots.filter((root) => !isWithinAny(pierces, root));
  const { denyWrite: control, absentFolders } = protectControlFolders(projectRoots, places);
  const denyRead = [
    ...(request.denyRead ?? getDefaultSensitiveReadDenyPaths()),
    ...(request.denyPluginsRoot ? [join(applicationHome(), 'plugins')] : []),
    ...(settings.denyRead ?? []),
  ];
  // An entry that falls under a protected place is left out unless a pierce covers it.
  const allowRead = admit(request.allowRead ?? settings.allowRead ?? []).filter(
    (entry) => isWithinAny(pierces, realPath(pathOf(entry))) || protectedReadDenyCovering(pathOf(entry)) === undefined,
  );
  const denyWrite = [
    ...getDefaultSensitiveWriteDenyPaths(),
    ...control,
    ...(request.denyWrite ?? []),
    ...(settings.denyWrite ?? []),
  ];
  // Denies outside the write roots are left out and so take up none of the size limit. Real paths
  // are compared because the roots are resolved already.
  const isReached = (entry: PathEntry) => writeRoots.some((root) => isPathWithin(root, realPath(pathOf(entry))));
  const filesystem = {
    allowWrite: Object.freeze(writeRoots.map(literal)),
    denyWrite: Object.freeze(unique(admit(denyWrite)).filter(isReached)),
    denyRead: Object.freeze(unique(admit(denyRead))),
    allowRead: Object.freeze(unique(allowRead)),
  };
  assertSandboxPolicySize([...filesystem.denyRead, ...filesystem.denyWrite]);
  const removed = asked.filter((root) => !writeRoots.includes(root));
  return {
    filesystem: Object.freeze(filesystem),
    absentFolders,
    projectRoots,
    notices: removed.map((root) =>
      narrowingNotice(root, closedRoot(root) ?? 'sandboxPolicy.holdsSecrets', projectRoots),
    ),
  };
}

/**
 * With satisfies, a new reason for narrowing doesn't compile until it has a text here.
 */
const NARROWING_REASONS = {
  'entry-budget': 'sandboxPolicy.scanEntryBudget',
  'obeyed-by-git': 'sandboxPolicy.obeyedByGit',
} as const satisfies Record<NarrowedWriteRoot['reason'], string>;

/** What the repositories in its folders ask for comes on top. */
export function withGitProtection(policy: CommandPolicy, plan: GitControlPlan): CommandPolicy {
  const { filesystem, projectRoots, notices } = policy;
  const removed = plan.narrowedWriteRoots;
  // Roots are matched by their exact text, so the plan must name them in the resolved form that
  // projectRoots has.
  const isKept = (path: string) => !removed.some(({ root }) => root === path);
  // Literal, because a folder in a repository may have a star or a bracket in its name.
  const denyWrite = unique([...filesystem.denyWrite, ...plan.denyWrite.map(literal)]);
  // Measured again, since the first check didn't know the entries of the plan.
  assertSandboxPolicySize([...(filesystem.denyRead ?? []), ...denyWrite]);
  const kept = projectRoots.filter(isKept);
  return {
    ...policy,
    filesystem: Object.freeze({
      ...filesystem,
      allowWrite: Object.freeze(filesystem.allowWrite.filter((entry) => isKept(pathOf(entry)))),
      denyWrite: Object.freeze(denyWrite),
    }),
    absentFolders: policy.absentFolders.filter((path) => isKept(dirname(path))), // elsewhere nothing can be made anyway
    projectRoots: kept,
    notices: [
      ...notices,
      ...removed.map(({ root, reason }) => narrowingNotice(root, NARROWING_REASONS[reason], kept)),
      ...(plan.notice === undefined ? [] : [plan.notice]),
    ],
  };
}

/** What a request says for itself replaces what holds for all, so it must say all of it. */
function assertRestated({ pinWriteRoots, denyWrite, denyPluginsRoot, denyRead }: PerCommandFilesystemRequest): void {
  const refuse = (why: string) => {
    throw new Error(`buildPerCommandSandboxCustomConfig: ${why}`);
  };
  if (pinWriteRoots && !denyWrite) {
    refuse('pinWriteRoots needs denyWrite restated; a per-command denyWrite replaces the shared deny floor');
  }
  if (denyPluginsRoot && !denyRead) {
    refuse('denyPluginsRoot needs denyRead restated; a per-command denyRead replaces the shared deny floor');
  }
}

/** The user's home is no project: what lies in it decides what runs when they log in. */
function closedRoot(root: string): 'sandboxPolicy.holdsHome' | 'sandboxPolicy.holdsSecrets' | undefined {
  const homes = [...policyHomeAnchors().map(realPath), applicationHome()];
  // The question is whether the home lies in the root, not the reverse: with the home /home/me
  // this closes /home, but not /home/me/work.
  if (root === '/' || homes.some((home) => isPathWithin(root, home))) return 'sandboxPolicy.holdsHome';
  return protectedReadDenyCovering(root) === undefined ? undefined : 'sandboxPolicy.holdsSecrets';
}

/**
 * Paths are quoted as JSON, so a line break or a quote in a folder's name stays escaped in the
 * notice.
 */
const narrowingNotice = (root: string, reason: string, writeRoots: readonly string[]): string =>
  t('sandboxPolicy.scanNarrowed', {
    removed: JSON.stringify(root),
    reason: t(reason),
    roots:
      writeRoots.length > 0
        ? writeRoots.map((each) => JSON.stringify(each)).join(', ')
        : t('sandboxPolicy.noWriteRoots'),
  });

function admit(entries: readonly PathEntry[]): PathEntry[] {
  return entries.map((entry) => {
    if (typeof entry !== 'string') return entry;
    // The replacement is a function because a dollar sign in a plain string could be read as a
    // reference to the match. A tilde counts only alone or before a slash: ~/x becomes a path in
    // the home, ~x a file in the working folder.
    const expanded = resolve(entry.replace(/^~(?=$|\/)/, () => homedir()));
    // A pattern must come from whoever wrote the entry, never from the name of a folder that it was joined with.
    if (hasPattern(expanded) && (!hasPattern(entry) || entry.startsWith('~') || !entry.startsWith('/'))) {
      throw new Error(
        `filesystem-expansion-glob: expanded path cannot be represented literally: ${JSON.stringify(entry)}`,
      );
    }
    return hasPattern(entry) ? expanded : literal(expanded);
  });
}

const hasPattern = (path: string): boolean => /[*?[\]]/.test(path);
const literal = (path: string): PathEntry => Object.freeze({ path, literal: true as const });
const pathOf = (entry: PathEntry): string => (typeof entry === 'string' ? entry : entry.path);
const isWithinAny = (folders: readonly string[], path: string): boolean =>
  folders.some((folder) => isPathWithin(folder, path));

/**
 * The kind is part of the key, since the same text means different things as a pattern and as a
 * literal. Repeats keep the position of the first.
 */
function unique(entries: readonly PathEntry[]): PathEntry[] {
  const keyOf = (entry: PathEntry) => `${typeof entry === 'string' ? 'pattern' : 'literal'}:${pathOf(entry)}`;
  return [...new Map(entries.map((entry) => [keyOf(entry), entry])).values()];
}

/**
 * A path that can't be resolved, for one because nothing is there yet, stays as it is and doesn't
 * fail the whole policy.
 */
function realPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}

/**
 * Counts the bytes of the paths as JSON, quotes and commas included: /a and /b make 11. Exactly
 * 49152 still pass.
 */
export function assertSandboxPolicySize(denies: readonly PathEntry[]): void {
  if (Buffer.byteLength(JSON.stringify(denies.map(pathOf))) > SANDBOX_DENY_BYTE_LIMIT) {
    throw new Error(t('sandboxPolicy.tooLarge'));
  }
}
