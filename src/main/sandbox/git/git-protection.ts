import { existsSync, lstatSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { t } from '../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isPathWithin } from '../../../shared/path-within.ts';
import { createLogger } from '../../logging/logger.ts';
import { configuredPlaces, inheritedGitConfigFiles, physicalPath, repositoryFolders } from './control-files.ts';
import { type FolderSurvey, FolderSurveyor } from './folder-survey.ts';
import { isHarmlessRepository } from './harmless-repository.ts';
import { holdSandboxGitWrites } from './host-git.ts';
import { GitQuarantineSlot } from './quarantine.ts';

const log = createLogger('sandbox');

// A repository decides which programs git runs, and the user runs git outside the sandbox. So confined commands cannot write
// in a repository that was there before them, and one that they make stays only while it is harmless.

export interface NarrowedWriteRoot {
  readonly root: string;
  readonly reason: 'entry-budget' | 'obeyed-by-git';
}

export interface GitControlPlan {
  readonly denyWrite: readonly string[];
  readonly narrowedWriteRoots: readonly NarrowedWriteRoot[];
  /** What was moved away before the command began. */
  readonly notice: string | undefined;
  /** Moves away what the command made and git must not obey, and tells of it. */
  readonly check: () => Promise<string | undefined>;
  /** The last check, when the command has ended. */
  finish(): Promise<string | undefined>;
}

interface Repository {
  /** A `.git`, or a folder that is a repository as it stands. */
  readonly path: string;
  readonly identity: string;
  readonly isBare: boolean;
}

/** A place outside of repositories that their settings name. */
interface NamedPlace {
  readonly path: string;
  readonly exists: boolean;
  /** The place itself cannot be replaced while it is protected, but folders above it can. */
  readonly folder: string;
}

/** What a running command found when it began. */
interface Watch {
  readonly roots: readonly string[];
  readonly known: Set<string>;
  readonly protectedFolders: string[];
}

export class GitProtection {
  readonly #surveyor = new FolderSurveyor();
  readonly #running = new Set<Watch>();
  /** Repositories that confined commands made, and may go on working in. */
  readonly #madeInside = new Set<string>();

  async planGitControlProtection(writeRoots: readonly string[], invocationKey: string): Promise<GitControlPlan> {
    const roots = writeRoots.filter((root) => !writeRoots.some((each) => each !== root && isPathWithin(each, root)));
    const surveys = await this.#survey(roots);
    const slot = new GitQuarantineSlot(invocationKey);
    const known: Repository[] = [];
    for (const repository of repositoriesIn(surveys)) {
      if (!(await this.#staysOpen(repository, slot))) known.push(repository);
    }
    const around = roots.flatMap(enclosingRepository);
    const places = placesNamedBy([...known, ...around], roots);
    const obeyed = [...around.map((each) => each.path), ...places.filter((each) => each.exists).map(physicalPlace)];
    const closed = surveys.flatMap((each) => each.closed);
    const narrowedWriteRoots = surveys.flatMap((survey, at) =>
      narrowedBy(survey, roots[at]!, obeyed).flatMap((reason) =>
        writeRoots.filter((each) => isPathWithin(roots[at]!, each)).map((root) => ({ root, reason })),
      ),
    );
    const watch: Watch = {
      roots: roots.filter((root) => !narrowedWriteRoots.some((each) => each.root === root)),
      known: new Set(known.map((each) => each.identity)),
      protectedFolders: known.map((each) => each.path),
    };
    this.#running.add(watch);
    const release = holdSandboxGitWrites(watch.roots);
    const check = () => this.#check(watch, places, closed, invocationKey);
    const end = async () => {
      try {
        return await check();
      } finally {
        this.#running.delete(watch);
        release();
      }
    };
    let ending: Promise<string | undefined> | undefined;
    return {
      denyWrite: withoutCovered([...known.map((each) => each.path), ...obeyed, ...closed]).filter((path) =>
        roots.some((root) => root !== path && isPathWithin(root, path)),
      ),
      narrowedWriteRoots,
      notice: slot.notice(),
      check,
      finish: () => (ending ??= end()),
    };
  }

  /**
   * What a command outside the sandbox makes is the user's, also while confined ones run. Answers nothing when none does;
   * else it is called when the command has ended.
   */
  async beginHostWork(writeRoots: readonly string[]): Promise<(() => Promise<void>) | undefined> {
    const watches = [...this.#running].filter((watch) =>
      watch.roots.some((root) => writeRoots.some((each) => isPathWithin(root, each) || isPathWithin(each, root))),
    );
    if (watches.length === 0) return undefined;
    const roots = [...new Set(watches.flatMap((watch) => watch.roots))];
    const before = new Set(repositoriesIn(await this.#survey(roots)).map((each) => each.identity));
    return async () => {
      for (const { identity } of repositoriesIn(await this.#survey(roots))) {
        if (!before.has(identity)) for (const watch of watches) watch.known.add(identity);
      }
    };
  }

  async stop(): Promise<void> {
    await this.#surveyor.stop();
  }

  #survey(roots: readonly string[]): Promise<FolderSurvey[]> {
    return Promise.all(roots.map((root) => this.#surveyor.survey(root)));
  }

  /** Whether commands may go on writing in a repository. One that a running command has spoilt is moved away. */
  async #staysOpen(repository: Repository, slot: GitQuarantineSlot): Promise<boolean> {
    const { path, identity } = repository;
    const watches = [...this.#running].filter((watch) => isNew(repository, watch));
    if (watches.length === 0 && !this.#madeInside.has(identity)) return false;
    const protectedFolders = watches.flatMap((watch) => watch.protectedFolders);
    if (isHarmlessRepository(path, protectedFolders)) return true;
    this.#madeInside.delete(identity);
    if (watches.length === 0) return false; // its user has set it up since: now it is like any other
    await slot.move(essenceOf(repository));
    return true;
  }

  async #check(
    watch: Watch,
    places: readonly NamedPlace[],
    wereClosed: readonly string[],
    invocationKey: string,
  ): Promise<string | undefined> {
    const slot = new GitQuarantineSlot(invocationKey);
    const troubles: string[] = [];
    const unseen: string[] = [];
    const move = async (path: string) => {
      try {
        await slot.move(path);
      } catch (error) {
        troubles.push(errorMessageOf(error)); // the others must still go
      }
    };
    try {
      const surveys = await this.#survey(watch.roots);
      for (const repository of repositoriesIn(surveys)) {
        if (!isNew(repository, watch)) continue;
        if (isHarmlessRepository(repository.path, watch.protectedFolders)) this.#madeInside.add(repository.identity);
        else await move(essenceOf(repository));
      }
      for (const place of places) {
        const now = placeAt(place.path);
        if (now.exists && !(place.exists && now.folder === place.folder)) await move(physicalPlace(place));
      }
      unseen.push(...surveys.flatMap((each) => each.closed).filter((path) => !wereClosed.includes(path)));
      unseen.push(...watch.roots.filter((_, at) => !surveys[at]!.isComplete));
    } catch (error) {
      log.warn({ err: error }, 'what a confined command made could not be checked');
      unseen.push(...watch.roots);
    }
    if (unseen.length > 0) {
      troubles.push(t('sandboxPolicy.notChecked', { folders: unseen.map((each) => JSON.stringify(each)).join(', ') }));
    }
    return [slot.notice(), ...troubles].filter((text) => text !== undefined).join('\n') || undefined;
  }
}

const isNew = ({ path, identity }: Repository, { roots, known }: Watch): boolean =>
  !known.has(identity) && roots.some((root) => isPathWithin(root, path));

/** Without it git sees no repository; what else lies there may be anybody's. */
const essenceOf = ({ path, isBare }: Repository): string => (isBare ? join(path, 'HEAD') : path);

const repositoriesIn = (surveys: readonly FolderSurvey[]): Repository[] =>
  surveys.flatMap(({ markers, bare }) => [
    ...markers.flatMap((path) => repositoryAt(path, false)),
    ...bare.flatMap((path) => repositoryAt(path, true)),
  ]);

function repositoryAt(path: string, isBare: boolean): Repository[] {
  const status = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  // A number is given again once its owner is gone; the time of birth tells the two apart.
  return status ? [{ path, isBare, identity: `${status.dev}:${status.ino}:${status.birthtimeNs}` }] : [];
}

/** Its settings can name places in the folder, too. */
function enclosingRepository(root: string): Repository[] {
  for (let folder = dirname(root); ; folder = dirname(folder)) {
    const found = repositoryAt(join(folder, '.git'), false);
    if (found.length > 0 || folder === dirname(folder)) return found;
  }
}

function placesNamedBy(repositories: readonly Repository[], roots: readonly string[]): NamedPlace[] {
  const workTrees = repositories.map(({ path, isBare }) => (isBare ? path : dirname(path)));
  const named = repositories.flatMap((repository, at) => {
    const folders = repositoryFolders(repository.path);
    const files = folders.flatMap((folder) => [join(folder, 'config'), join(folder, 'config.worktree')]);
    return [...folders, ...configuredPlaces(files, [workTrees[at]!])];
  });
  const protectedPaths = repositories.map((each) => each.path);
  return [...new Set([...named, ...configuredPlaces(inheritedGitConfigFiles(), workTrees)])]
    .filter((path) => [path, physicalPath(path)].some((each) => roots.some((root) => isPathWithin(root, each))))
    .filter((path) => !protectedPaths.some((each) => isPathWithin(each, path)))
    .map(placeAt);
}

function placeAt(path: string): NamedPlace {
  const folder = statSync(dirname(path), { bigint: true, throwIfNoEntry: false });
  const exists = lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  return { path, exists, folder: folder ? `${folder.dev}:${folder.ino}` : '' };
}

const physicalPlace = ({ path }: NamedPlace): string => join(physicalPath(dirname(path)), basename(path));

function withoutCovered(paths: readonly string[]): string[] {
  const physical = [...new Set(paths.map(physicalPath))].filter((path) => existsSync(path)); // links may lead nowhere
  return physical.filter((path) => !physical.some((each) => each !== path && isPathWithin(each, path)));
}

function narrowedBy(
  { isComplete, bare }: FolderSurvey,
  root: string,
  obeyed: readonly string[],
): NarrowedWriteRoot['reason'][] {
  if (!isComplete) return ['entry-budget'];
  return bare.includes(root) || obeyed.some((each) => isPathWithin(each, root)) ? ['obeyed-by-git'] : [];
}
