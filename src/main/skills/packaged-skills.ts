/*
 * Keeps the skills that plugins and installed packages bring, and serves their documents and
 * resource files by selector. Plugin skills arrive as generations: one is prepared first, which
 * reads and checks its documents, and published later in a single assignment. Installed packages
 * are replaced all together. Both ways end in frozen documents whose approval key changes with the
 * version and the content mark. Resources of a plugin are read from a generation that the caller
 * passes in, those of a package from bytes kept here.
 */
import { errorMessageOf } from '../../shared/error-message.ts';
import { createLogger } from '../logging/logger.ts';
import {
  type AgentPluginSkillOwner,
  assertResourcePath,
  type FrontMatterReader,
  isSafeResourcePath,
  isTooLong,
  parseSkillFrontMatter,
  resourceContent,
  SKILL_DOCUMENT,
  SKILL_LIMITS,
  type SkillDocument,
  type SkillResource,
  type SkillResourceContent,
} from './skill-document.ts';

const log = createLogger('skills');

/** A skill as one version of a plugin brings it, with the texts of its files. */
export interface SkillContribution {
  readonly kind: string;
  readonly localId: string;
  /** Its folder in the package. */
  readonly path: string;
  /**
   * Paths are those in the package, with the skill's folder in front: `skills/a/x.md` for a skill
   * whose `path` is `skills/a`.
   */
  readonly files: readonly { readonly path: string; readonly content: string }[];
  /**
   * Goes into the approval key, so a skill with another fingerprint has another key.
   */
  readonly fingerprint: string;
}

export interface SkillGeneration {
  readonly pluginId: string;
  readonly pluginVersion: string;
  readonly generationId: string;
  /**
   * Contributions of other kinds may be among them and are passed over.
   */
  readonly contributions: readonly (SkillContribution | { readonly kind: string })[];
}

/** Keeps a generation alive until it is released. */
export interface SkillGenerationLease {
  readonly generation: SkillGeneration;
  readonly release: () => void;
}

export type AcquireSkillGeneration = (skill: { pluginId: string; localId: string }) => Promise<SkillGenerationLease>;

export interface InstalledAgentPlugin {
  readonly name: string;
  readonly version: string;
  readonly content: {
    readonly files: readonly { readonly path: string; readonly data: Uint8Array }[];
    readonly components: { readonly skills?: readonly { readonly name: string; readonly digest: string }[] };
  };
}

/** Checked before, so that all parts of a plugin can change in one moment. Only the first call does it. */
export interface PluginSkillPublication {
  readonly pluginId: string;
  readonly generationId: string;
  readonly publish: () => void;
}

/**
 * Captures the plugin's id and the skill's local id; neither may contain a colon.
 */
export const PLUGIN_SELECTOR = /^plugin:([^:]+):([^:]+)$/;
export const AGENT_PLUGIN_SELECTOR = /^agent-plugin:[^:]+:[^:]+$/;
/** A name of the user's folder or of a package, or the selector of a skill that a plugin brings. */
export const SKILL_NAME = /^(?:(?:agent-)?plugin:[^:]+:[^:]+|[\p{L}\p{N}][\p{L}\p{M}\p{N}._-]{0,79})$/u;

const isSkill = (contribution: { kind: string }): contribution is SkillContribution => contribution.kind === 'skill';

/**
 * The flag is set before the run, so a run that throws is not repeated by a second call.
 */
const once = (run: () => void): (() => void) => {
  let isDone = false;
  return () => {
    if (isDone) return;
    isDone = true;
    run();
  };
};

/** The skills of plugins and of installed packages. They are read from memory alone: what was checked is what is served. */
export class PackagedSkills {
  protected readonly readFrontMatter: FrontMatterReader;
  /**
   * These maps are replaced as a whole and not changed in place, so a reader that is going through
   * one isn't disturbed by a publication.
   */
  #pluginSkills: ReadonlyMap<string, SkillDocument> = new Map();
  #agentPluginSkills: ReadonlyMap<string, SkillDocument> = new Map();
  /**
   * By selector, then by the path inside the skill's folder.
   */
  #agentPluginResources: ReadonlyMap<string, ReadonlyMap<string, Uint8Array>> = new Map();

  constructor(readFrontMatter: FrontMatterReader) {
    this.readFrontMatter = readFrontMatter;
  }

  protected packagedSkills(): SkillDocument[] {
    return [...this.#pluginSkills.values(), ...this.#agentPluginSkills.values()];
  }

  protected packagedSkill(selector: string): SkillDocument | null {
    return this.#pluginSkills.get(selector) ?? this.#agentPluginSkills.get(selector) ?? null;
  }

  /**
   * A skill that cannot be read is logged and left out, and the plugin's other skills go on.
   * Nothing is visible to readers until `publish` is called.
   */
  preparePluginGeneration(generation: SkillGeneration): PluginSkillPublication {
    const { pluginId, generationId } = generation;
    const documents = generation.contributions.filter(isSkill).flatMap((contribution) => {
      try {
        return this.#materialize(generation, contribution);
      } catch (error) {
        const name = `'${pluginId}:${contribution.localId}'`;
        log.warn(`plugin Skill ${name} skipped: %s`, errorMessageOf(error));
        return [];
      }
    });
    // The result is dropped on purpose. This call is a rehearsal that throws on a duplicate
    // selector now, while nothing has been changed yet. `publish` then builds the map again from
    // the skills of that moment, so that what other plugins published in between is not lost.
    this.#pluginSkillsWith(pluginId, documents);
    return {
      pluginId,
      generationId,
      publish: once(() => (this.#pluginSkills = this.#pluginSkillsWith(pluginId, documents))),
    };
  }

  publishPluginGeneration(generation: SkillGeneration): void {
    this.preparePluginGeneration(generation).publish();
  }

  preparePluginRemoval(pluginId: string, generationId: string): PluginSkillPublication {
    return { pluginId, generationId, publish: once(() => this.removePluginGeneration(pluginId, generationId)) };
  }

  /**
   * Both ids must match. If generation `g2` is already in use, a late removal of `g1` finds
   * nothing and leaves `g2` alone.
   */
  removePluginGeneration(pluginId: string, generationId: string): void {
    this.#keepPluginSkills(
      ({ pluginOwner: owner }) => owner?.pluginId !== pluginId || owner.generationId !== generationId,
    );
  }

  removePlugin(pluginId: string): void {
    this.#keepPluginSkills(({ pluginOwner }) => pluginOwner?.pluginId !== pluginId);
  }

  #keepPluginSkills(isKept: (skill: SkillDocument) => boolean): void {
    this.#pluginSkills = new Map([...this.#pluginSkills].filter(([, skill]) => isKept(skill)));
  }

  /** All of a plugin's skills are of one generation. */
  #pluginSkillsWith(pluginId: string, documents: readonly SkillDocument[]): ReadonlyMap<string, SkillDocument> {
    // The plugin's earlier skills go first, so a selector that it already had is no duplicate.
    // Only two new documents with the same `localId` clash.
    const skills = new Map([...this.#pluginSkills].filter(([, skill]) => skill.pluginOwner?.pluginId !== pluginId));
    for (const document of documents) {
      if (skills.has(document.name)) throw new Error(`duplicate plugin Skill selector: ${document.name}`);
      skills.set(document.name, document);
    }
    return skills;
  }

  /** From the given generation, whether it is the one in use or not. */
  loadPluginGeneration(generation: SkillGeneration, selector: string): SkillDocument | null {
    // Errors of a broken skill reach the caller here, whereas preparing a generation skips such a
    // skill.
    const contribution = contributionOf(generation, selector);
    return contribution ? this.#materialize(generation, contribution) : null;
  }

  /**
   * Answers null for a skill or file that the generation doesn't have, and also for the skill
   * document itself, which is not a resource. A file over the size limit throws.
   */
  readPluginResource(generation: SkillGeneration, selector: string, resourcePath: string): SkillResourceContent | null {
    const contribution = contributionOf(generation, selector);
    if (!contribution) return null;
    assertResourcePath(resourcePath);
    const file = contribution.files.find(({ path }) => path === `${contribution.path}/${resourcePath}`);
    if (!file || resourcePath === SKILL_DOCUMENT) return null;
    // The limit counts UTF-8 bytes, not characters: `é` has a length of 1 but takes 2 bytes.
    const bytes = Buffer.byteLength(file.content);
    const limit = SKILL_LIMITS.resourceBytes;
    if (bytes > limit) throw new Error(`skill resource exceeds ${limit} bytes`);
    return resourceContent(resourcePath, file.content, bytes);
  }

  /**
   * Turns one contribution into a document, and throws if its main file is missing or the trimmed
   * body is too long. The front matter is spread first, so the fields set after it win: a skill
   * `s` of plugin `p` is called `plugin:p:s`, whatever name its author wrote.
   */
  #materialize(generation: SkillGeneration, contribution: SkillContribution): SkillDocument {
    const { pluginId, pluginVersion, generationId } = generation;
    const { localId, path: folder, files, fingerprint } = contribution;
    const file = files.find(({ path }) => path === `${folder}/${SKILL_DOCUMENT}`);
    if (!file) throw new Error(`materialized Skill '${localId}' is missing ${SKILL_DOCUMENT}`);
    const { fm, body } = parseSkillFrontMatter(file.content, this.readFrontMatter);
    if (isTooLong(body.trim())) {
      throw new Error(`materialized Skill '${localId}' exceeds ${SKILL_LIMITS.bodyBytes} bytes`);
    }
    return freeze({
      ...fm,
      name: `plugin:${pluginId}:${localId}`,
      description: fm.description ?? '',
      body: body.trim(),
      filePath: `plugin://${pluginId}/${localId}/${SKILL_DOCUMENT}`,
      approvalKey: [pluginId, pluginVersion, generationId, localId, fingerprint].join('|'),
      pluginOwner: { pluginId, pluginVersion, generationId, localId, fingerprint },
      resources: resourcesIn(
        folder,
        files.map(({ path, content }) => ({ path, bytes: Buffer.byteLength(content) })),
      ),
    });
  }

  /** All or nothing: with one invalid skill the previous ones stay. */
  setInstalledAgentPlugins(plugins: readonly InstalledAgentPlugin[]): void {
    // Both maps are filled aside and assigned only at the end. An exception in the loop therefore
    // leaves the skills and their resources as they were, still matching each other.
    const skills = new Map<string, SkillDocument>();
    const resources = new Map<string, ReadonlyMap<string, Uint8Array>>();
    for (const plugin of plugins) {
      for (const skill of plugin.content.components.skills ?? []) {
        const document = this.#installed(plugin, skill);
        if (skills.has(document.name)) throw new Error(`duplicate installed agent plugin skill ${document.name}`);
        const folder = `skills/${skill.name}/`;
        const data = new Map(plugin.content.files.map((file) => [file.path, file.data]));
        skills.set(document.name, document);
        // Keeps only the bytes of listed resources. The list was made from the same files under
        // the same folder, so each lookup in `data` finds its entry.
        resources.set(
          document.name,
          new Map(document.resources.map(({ path }): [string, Uint8Array] => [path, data.get(folder + path)!])),
        );
      }
    }
    this.#agentPluginSkills = skills;
    this.#agentPluginResources = resources;
  }

  /**
   * Stricter than for plugins: the front matter must name the skill as the package does, and
   * neither description nor body may be empty. An error here is not caught by the caller's loop,
   * so one bad skill rejects the whole set.
   */
  #installed(
    { name: packageName, version, content }: InstalledAgentPlugin,
    { name: skillName, digest }: { name: string; digest: string },
  ): SkillDocument {
    const selector = `agent-plugin:${packageName}:${skillName}`;
    const folder = `skills/${skillName}`;
    const file = content.files.find(({ path }) => path === `${folder}/${SKILL_DOCUMENT}`);
    if (!file) throw new Error(`installed agent plugin skill ${selector} is missing ${SKILL_DOCUMENT}`);
    const { fm, body: text } = parseSkillFrontMatter(Buffer.from(file.data).toString('utf8'), this.readFrontMatter);
    const body = text.trim();
    if (fm.name !== skillName || !fm.description || body === '' || isTooLong(body)) {
      throw new Error(`installed agent plugin skill ${selector} has invalid frontmatter`);
    }
    return freeze({
      ...fm,
      name: selector,
      description: fm.description,
      body,
      filePath: `agent-plugin://${packageName}/${skillName}/${SKILL_DOCUMENT}`,
      approvalKey: [selector, version, digest].join('|'),
      agentPluginOwner: { packageName, version, digest },
      resources: resourcesIn(
        folder,
        content.files.map(({ path, data }) => ({ path, bytes: data.byteLength })),
      ),
    });
  }

  /**
   * `owner` is what the caller got when it loaded the skill. If version 1 was loaded and version 2
   * is installed now, the call throws even if this file is the same in both, so that text and
   * resources of different versions don't mix. A skill that is gone throws too, because `current`
   * is undefined then. Null means that the file is not among the listed resources.
   */
  readAgentPluginResource(
    selector: string,
    owner: AgentPluginSkillOwner,
    resourcePath: string,
  ): SkillResourceContent | null {
    assertResourcePath(resourcePath);
    const current = this.#agentPluginSkills.get(selector)?.agentPluginOwner;
    const { packageName, version, digest } = owner;
    if (current?.packageName !== packageName || current.version !== version || current.digest !== digest) {
      throw new Error('skill package changed since load; call skill_load again');
    }
    const data = this.#agentPluginResources.get(selector)?.get(resourcePath);
    return data ? resourceContent(resourcePath, Buffer.from(data).toString('utf8'), data.byteLength) : null;
  }
}

/**
 * For plugin `p` the prefix is `plugin:p:`, so `plugin:p:s` looks for the local id `s`. A selector
 * of another plugin finds nothing.
 */
function contributionOf({ pluginId, contributions }: SkillGeneration, selector: string): SkillContribution | undefined {
  const prefix = `plugin:${pluginId}:`;
  if (!selector.startsWith(prefix)) return undefined;
  return contributions.filter(isSkill).find(({ localId }) => localId === selector.slice(prefix.length));
}

/**
 * For the folder `skills/a`, `skills/a/x.md` becomes `x.md`; the slash in the prefix keeps
 * `skills/ab/x.md` out. The number is limited last, so files that were filtered out take no
 * places, and those beyond the limit are left out without an error.
 */
function resourcesIn(folder: string, files: readonly SkillResource[]): SkillResource[] {
  const prefix = `${folder}/`;
  return files
    .filter(({ path }) => path.startsWith(prefix))
    .map(({ path, bytes }) => ({ path: path.slice(prefix.length), bytes }))
    .filter(
      ({ path, bytes }) => path !== SKILL_DOCUMENT && isSafeResourcePath(path) && bytes <= SKILL_LIMITS.resourceBytes,
    )
    .slice(0, SKILL_LIMITS.resources);
}

/** Conversations keep what they loaded. */
function freeze(document: SkillDocument): SkillDocument {
  // `Object.freeze` reaches only one level down, so the owner and the list of resources need a
  // call of their own.
  for (const part of [document.pluginOwner, document.agentPluginOwner, document.resources]) {
    if (part) Object.freeze(part);
  }
  return Object.freeze(document);
}
