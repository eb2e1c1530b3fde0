/*
 * Finds skills and answers with whole documents, short catalog entries or the content of one
 * resource. Entries of a folder first become candidates, which have an allowed name and a real
 * path inside that folder, and are then parsed. The text of the user's skills is taken from the
 * trust reader, while packages and bundled skills are read from disk. A skill that cannot be
 * parsed is logged and left out, so it does not spoil the others. Installed packages are unknown
 * until setInstalledPackages is called, and plugin skills come from the class this one extends.
 */
import { type Dirent, readdirSync, readFileSync, realpathSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { definedFields } from '../../shared/defined-fields.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { isPathWithin } from '../../shared/path-within.ts';
import { isAllowedName } from '../conversation/prompt/agent-profile.ts';
import { onConfigTrustChanged, readTrustedConfigEntry } from '../home/trust/config-trust.ts';
import { isMissing } from '../home/pinned-folder.ts';
import { qorHome } from '../home/qor-home.ts';
import { createLogger } from '../logging/logger.ts';
import { AGENT_PLUGIN_SELECTOR, PackagedSkills, PLUGIN_SELECTOR } from './packaged-skills.ts';
import {
  assertResourcePath,
  type FrontMatterReader,
  isTooLong,
  parseSkillFrontMatter,
  type PluginSkillOwner,
  resourceContent,
  SKILL_DOCUMENT,
  SKILL_LIMITS,
  type SkillDocument,
  type SkillResourceContent,
} from './skill-document.ts';
import { listSkillResources, readSkillResource, signatureOf, toSlashes } from './skill-files.ts';

const log = createLogger('skills');

export interface SkillCatalogEntry {
  readonly name: string;
  readonly description: string;
  readonly triggers?: readonly string[];
  readonly pluginOwner?: PluginSkillOwner;
}

/**
 * An entry that passed the checks of name and place. Its text has not been read yet, so it may
 * still turn out to be untrusted or broken.
 */
interface Candidate {
  readonly name: string;
  /** As it is called in its folder. */
  readonly entryName: string;
  /** The document, without links. */
  readonly filePath: string;
}

/**
 * Part of each signature in the catalog. A decision about trust need not touch the skill's own
 * files, so without this count the remembered entry would outlive the decision.
 */
let trustChanges = 0;
onConfigTrustChanged(() => (trustChanges += 1));

/**
 * The skills that an agent can load. The user's own come first, then those of installed packages, then those that the
 * application brings; those of plugins have names of their own. The user's count only as Qor or the user last saw them.
 */
export class SkillStore extends PackagedSkills {
  readonly userDir: string;
  readonly bundledDir: string | undefined;
  /**
   * Replaced as a whole, never changed in place. The keys have passed isAllowedName.
   */
  #packageDirs: ReadonlyMap<string, string> = new Map();
  /**
   * Keyed by the name in the folder and not by the skill's name, since a folder a and a file a.md
   * share the latter. An undefined entry is remembered, too, so a skill that yields nothing is not
   * parsed again until its signature changes.
   */
  readonly #catalog = new Map<string, { signature: string; entry: SkillCatalogEntry | undefined }>();

  constructor(
    readFrontMatter: FrontMatterReader,
    { userDir = join(qorHome(), 'skills'), bundledDir }: { userDir?: string; bundledDir?: string } = {},
  ) {
    super(readFrontMatter);
    this.userDir = userDir;
    this.bundledDir = bundledDir;
  }

  setInstalledPackages(packages: readonly { readonly name: string; readonly dir: string }[]): void {
    const allowed = packages.filter(({ name }) => isAllowedName(name));
    this.#packageDirs = new Map(allowed.map(({ name, dir }): [string, string] => [name, dir]));
  }

  async list(): Promise<SkillDocument[]> {
    const found = new Map(this.#scanDir(this.userDir).map((skill) => [skill.name, skill]));
    for (const [name, folder] of this.#packageDirs) {
      // A name that the user's folder has taken is not even loaded from the package.
      const skill = found.has(name) ? null : this.#loadPackageSkill(name, folder);
      if (skill) found.set(name, skill);
    }
    for (const skill of this.#bundledSkills()) if (!found.has(skill.name)) found.set(skill.name, skill);
    return [...found.values(), ...this.packagedSkills()];
  }

  /** Stands in every prompt: it reads only how the skills begin, and of the user's only those that have changed. */
  listCatalogSync(): SkillCatalogEntry[] {
    const found = new Map<string, SkillCatalogEntry>();
    const add = (entry: SkillCatalogEntry | undefined) => entry && found.set(entry.name, entry);
    for (const candidate of this.#candidates(this.userDir, 'skill catalog', SKILL_LIMITS.catalogEntries)) {
      add(this.#userCatalogEntry(candidate));
    }
    const addFile = (name: string, filePath: string | undefined) => {
      // The first to bring a name keeps it, so the order of the calls below decides which source
      // wins. The document of a skill that lost is not parsed.
      if (filePath !== undefined && !found.has(name)) add(this.#catalogEntry(name, filePath));
    };
    for (const [name, folder] of this.#packageDirs) addFile(name, packageSkillFile(folder));
    for (const { name, filePath } of this.#bundledCandidates('skill catalog')) addFile(name, filePath);
    const packaged = this.packagedSkills().map(({ name, description, triggers, pluginOwner }) =>
      definedFields<SkillCatalogEntry>({ name, description, triggers, pluginOwner }),
    );
    return [...found.values(), ...packaged];
  }

  async load(id: string): Promise<SkillDocument | null> {
    if (PLUGIN_SELECTOR.test(id) || AGENT_PLUGIN_SELECTOR.test(id)) return this.packagedSkill(id);
    // The id becomes part of a path below, so it must be an allowed name before that.
    if (!isAllowedName(id)) return null;
    const found = [
      { entryName: id, path: join(this.userDir, id, SKILL_DOCUMENT) },
      { entryName: `${id}.md`, path: join(this.userDir, `${id}.md`) },
    ].flatMap(({ entryName, path }) => {
      // Most skills have one of the two forms, so a missing path is the normal case here; it gives
      // undefined and drops out of the list.
      const filePath = realPathWithin(rootOf(this.userDir), path, 'skill load');
      return (filePath !== undefined && this.#loadUserSkill({ name: id, entryName, filePath })) || [];
    });
    // Counts what really loaded: a folder whose text is untrusted or broken does not make the flat
    // file ambiguous.
    if (found.length > 1) {
      const where = 'exists as both directory and flat file';
      log.warn(`skill load: duplicate skill id "${id}" ${where}; refusing ambiguous load`);
      return null;
    }
    if (found[0]) return found[0];
    const folder = this.#packageDirs.get(id);
    if (folder !== undefined) return this.#loadPackageSkill(id, folder);
    return this.#bundledSkills().find(({ name }) => name === id) ?? null;
  }

  async userSkillFile(name: string): Promise<string | null> {
    // A folder a and a file a.md give two skills with one name. The map in list keeps the later
    // one, and searching from the end finds the same.
    return this.#scanDir(this.userDir).findLast((skill) => skill.name === name)?.filePath ?? null;
  }

  async readUserResource(
    { filePath, pluginOwner }: Pick<SkillDocument, 'filePath' | 'pluginOwner'>,
    resourcePath: string,
  ): Promise<SkillResourceContent> {
    if (pluginOwner) throw new Error('plugin skill resources load through readPluginResource');
    assertResourcePath(resourcePath);
    const folder = await realpath(dirname(filePath)).catch((error: unknown) => {
      log.warn('skill resources: skill directory unresolvable: %s', errorMessageOf(error));
      throw new Error(`skill directory unavailable for resource: ${resourcePath}`);
    });
    // A flat skill lies directly in the skills folder, among the other skills. Without this check
    // their files would count as its resources.
    if (!this.#isBundleRoot(folder, basename(filePath))) throw new Error('flat skills have no bundled resources');
    const userRoot = rootOf(this.userDir);
    // The folder is a real path, so it is compared with the real path of the user's folder.
    // Packages and bundled skills outside it have no trust entry to ask for.
    const isUsers = folder !== userRoot && isPathWithin(userRoot, folder);
    const entry = isUsers ? readTrustedConfigEntry(join(this.userDir, basename(folder))) : undefined;
    if (entry && entry.status !== 'trusted') {
      throw new Error('this skill is waiting for review in Settings > Permissions');
    }
    const { path, text, bytes } = await readSkillResource(folder, resourcePath);
    // Without a trust entry, the text that was just read from disk is the answer.
    if (!entry) return resourceContent(resourcePath, text, bytes);
    // The disk may hold something else by now than what was judged.
    const judged = entry.kind === 'tree' ? entry.files.get(path) : undefined;
    if (!judged) throw new Error(`resource not found: ${resourcePath}`);
    return resourceContent(resourcePath, judged.toString('utf8'), judged.length);
  }

  #scanDir(folder: string): SkillDocument[] {
    return this.#candidates(folder, 'skill scan').flatMap((candidate) => this.#loadUserSkill(candidate) ?? []);
  }

  #bundledCandidates(label: string): Candidate[] {
    const candidates = this.bundledDir === undefined ? [] : this.#candidates(this.bundledDir, label);
    // Flat files are not taken from the bundled folder, just folders with a document in them.
    return candidates.filter(({ filePath }) => basename(filePath) === SKILL_DOCUMENT);
  }

  #bundledSkills(): SkillDocument[] {
    return this.#bundledCandidates('skill scan').flatMap(({ name, filePath }) => this.#loadFile(filePath, name) ?? []);
  }

  #candidates(folder: string, label: string, limit = Infinity): Candidate[] {
    const entries = entriesOf(folder);
    if (entries.length > limit) log.warn(`${label}: scanned first ${limit} entries out of ${entries.length}`);
    // Resolved once, because the candidates' paths are resolved as well. If the folder itself were
    // reached through a link and compared as written, its own entries would seem to lie outside.
    const root = rootOf(folder);
    // The limit applies before anything is filtered, so entries that are no skills take up places,
    // too.
    return entries.slice(0, limit).flatMap((entry) => {
      const candidate = skillCandidate(folder, entry);
      if (!candidate) return [];
      if (!isAllowedName(candidate.name)) {
        log.warn(`${label}: rejected non-allowlist entry: ${entry.name}`);
        return [];
      }
      const filePath = realPathWithin(root, candidate.path, label);
      return filePath === undefined ? [] : [{ name: candidate.name, entryName: entry.name, filePath }];
    });
  }

  /** What was judged, not what the disk holds a moment later. */
  #userSkillText({ entryName, filePath }: Candidate): string | undefined {
    try {
      const entry = readTrustedConfigEntry(join(this.userDir, entryName));
      if (entry.status === 'untrusted') log.warn(`skill ${entryName} is waiting for review and is not loaded`);
      if (entry.status !== 'trusted') return undefined;
      // The files of a tree are looked up by their path inside the entry, with forward slashes:
      // for the entry a and the document a/SKILL.md this is SKILL.md. A flat file has no tree, and
      // its bytes are used directly.
      const inner = toSlashes(relative(join(rootOf(this.userDir), entryName), filePath));
      return (entry.kind === 'file' ? entry.bytes : entry.files.get(inner))?.toString('utf8');
    } catch (error) {
      log.warn(`skill ${entryName} unreadable: %s`, errorMessageOf(error));
      return undefined;
    }
  }

  #loadUserSkill(candidate: Candidate): SkillDocument | undefined {
    const text = this.#userSkillText(candidate);
    return text === undefined ? undefined : this.#loadFile(candidate.filePath, candidate.name, text);
  }

  #loadPackageSkill(name: string, folder: string): SkillDocument | null {
    const file = packageSkillFile(folder);
    return (file !== undefined && this.#loadFile(file, name)) || null;
  }

  /**
   * Callers that hold judged text pass it in, and the disk is then not read for the document. An
   * empty text counts as given, because ?? falls back just for undefined or null.
   */
  #loadFile(filePath: string, name: string, text?: string): SkillDocument | undefined {
    try {
      const { fm, body: whole } = parseSkillFrontMatter(text ?? readFileSync(filePath, 'utf8'), this.readFrontMatter);
      const body = whole.trim();
      // Measured after trimming, so blank lines around the text do not count towards the limit.
      // The throw lands in the catch below and leaves out this one skill.
      if (isTooLong(body)) throw new Error(`rejected oversized body (>${SKILL_LIMITS.bodyBytes} bytes)`);
      const folder = dirname(filePath);
      const resources = this.#isBundleRoot(folder, basename(filePath)) ? listSkillResources(folder) : [];
      // The name stands after the spread on purpose: the name from the folder or package wins over
      // what the front matter says, so a skill cannot present itself under another one's name.
      return { ...fm, name, description: fm.description ?? '', body, filePath, resources };
    } catch (error) {
      log.warn(`skill load failed for ${filePath}: %s`, errorMessageOf(error));
      return undefined;
    }
  }

  /** Only there do other files belong to the skill. */
  #isBundleRoot(folder: string, fileName: string): boolean {
    if (fileName !== SKILL_DOCUMENT) return false;
    // A package's folder is itself the skill's folder, while in the user's and the bundled folder
    // each skill lies one level below. With a user folder skills, skills/a qualifies, but skills
    // and skills/a/b do not.
    if ([...this.#packageDirs.values()].some((dir) => rootOf(dir) === folder)) return true;
    return [this.bundledDir, this.userDir].some((dir) => dir !== undefined && dirname(folder) === rootOf(dir));
  }

  #userCatalogEntry(candidate: Candidate): SkillCatalogEntry | undefined {
    const { name, entryName, filePath } = candidate;
    try {
      // Taken before the text is read. If a file changes in between, the newer text is stored
      // under the older signature, and the next call sees a difference and reads again. The other
      // order could keep an old text for good.
      const signature = `${trustChanges}\n${signatureOf(join(this.userDir, entryName))}`;
      const known = this.#catalog.get(entryName);
      if (known?.signature === signature) return known.entry;
      // The cut may fall anywhere in the body, which the catalog does not use.
      const text = this.#userSkillText(candidate)?.slice(0, SKILL_LIMITS.catalogHeadChars);
      const entry = text === undefined ? undefined : this.#catalogEntry(name, filePath, text);
      this.#catalog.set(entryName, { signature, entry });
      return entry;
    } catch (error) {
      log.warn(`skill catalog failed for ${filePath}: %s`, errorMessageOf(error));
      return undefined;
    }
  }

  #catalogEntry(name: string, filePath: string, text?: string): SkillCatalogEntry | undefined {
    try {
      const { fm } = parseSkillFrontMatter(text ?? readFileSync(filePath, 'utf8'), this.readFrontMatter);
      // Folds line breaks and runs of blanks into single spaces, so a description takes one line.
      const description = (fm.description ?? '').replace(/\s+/g, ' ');
      return definedFields({ name, description, triggers: fm.triggers });
    } catch (error) {
      log.warn(`skill catalog failed for ${filePath}: %s`, errorMessageOf(error));
      return undefined;
    }
  }
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).toSorted((a, b) => compareNames(a.name, b.name));
  } catch (error) {
    // A folder that does not exist simply has no skills. Other failures, such as a lack of
    // permission, go to the caller.
    if (isMissing(error)) return [];
    throw error;
  }
}

/** The alphabet of people, which takes 5 ms to load; names as skills have them stand in the same order without it. */
function compareNames(a: string, b: string): number {
  const isPlain = /^[a-z0-9.-]*$/;
  // One name with a capital letter or another character outside the pattern is enough to send the
  // pair to localeCompare.
  if (!isPlain.test(a) || !isPlain.test(b)) return a.localeCompare(b, 'en');
  return a < b ? -1 : Number(a > b);
}

function skillCandidate(folder: string, entry: Dirent): { name: string; path: string } | undefined {
  const path = join(folder, entry.name);
  // A Dirent describes a link as a link, so one that stands directly in the folder is neither
  // directory nor file here and gives no candidate.
  if (entry.isDirectory()) return { name: entry.name, path: join(path, SKILL_DOCUMENT) };
  if (!entry.isFile() || !/\.md$/i.test(entry.name)) return undefined;
  // The ending is matched in any case, and cutting by length suits them all: Notes.MD becomes
  // Notes.
  return { name: entry.name.slice(0, -'.md'.length), path };
}

function rootOf(folder: string): string {
  try {
    return realpathSync(folder);
  } catch {
    // A folder that cannot be resolved still gets an absolute path, so comparisons with it work
    // and need no special case.
    return resolve(folder);
  }
}

/** Nothing for what is not there, or lies elsewhere. */
function realPathWithin(root: string, path: string, label: string): string | undefined {
  let real: string;
  try {
    real = realpathSync(path);
  } catch (error) {
    // Something missing is expected, since load tries two forms and a folder need not contain a
    // document. Other failures are worth a warning, but give undefined as well.
    if (!isMissing(error)) log.warn(`${label}: realpath failed for ${path}: %s`, errorMessageOf(error));
    return undefined;
  }
  if (isPathWithin(root, real)) return real;
  log.warn(`${label}: rejected traversal — ${path} -> ${real} escapes ${root}`);
  return undefined;
}

function packageSkillFile(folder: string): string | undefined {
  try {
    const root = realpathSync(folder);
    // Starts from the resolved root, so that both sides of the comparison are real paths. A
    // document that links out of its package is treated as if there were none.
    const file = realpathSync(join(root, SKILL_DOCUMENT));
    return isPathWithin(root, file) ? file : undefined;
  } catch (error) {
    log.warn(`skill package unreadable at ${folder}: %s`, errorMessageOf(error));
    return undefined;
  }
}
