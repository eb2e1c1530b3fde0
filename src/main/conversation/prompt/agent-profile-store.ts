import type { Dirent } from 'node:fs';
import { readdir, readFile, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import { readTrustedConfigEntry } from '../../home/trust/config-trust.ts';
import { isMissing } from '../../home/pinned-folder.ts';
import { qorHome } from '../../home/qor-home.ts';
import { createLogger } from '../../logging/logger.ts';
import {
  isAllowedName,
  MAX_PROFILE_BODY_BYTES,
  PROFILE_DOCUMENT,
  profileOf,
  textOf,
  type AgentProfile,
} from './agent-profile.ts';
import { loadFrontMatterReader } from './front-matter.ts';

export type { AgentProfile } from './agent-profile.ts';

const log = createLogger('agent-profiles');

const PLUGIN_PREFIX = 'agent-plugin:';

export interface AgentPluginPackage {
  readonly name: string;
  readonly content: {
    readonly files: readonly { readonly path: string; readonly data: Uint8Array }[];
    readonly components: { readonly agents?: readonly { readonly name: string }[] };
  };
}

/**
 * The profiles that tasks can be handed to: the user's own first, then those of installed packages. A profile grants its
 * tools, so the user's count only as Qor or the user last saw them; nothing is kept between two listings.
 */
export class AgentProfileStore {
  readonly userDir: string;
  #packageDirs: ReadonlyMap<string, string> = new Map();
  #agentPluginProfiles: ReadonlyMap<string, AgentProfile> = new Map();

  constructor({ userDir = join(qorHome(), 'agents') }: { userDir?: string } = {}) {
    this.userDir = userDir;
  }

  setInstalledPackages(packages: readonly { name: string; dir: string }[]): void {
    this.#packageDirs = new Map(
      packages.filter(({ name }) => isAllowedName(name)).map(({ name, dir }): [string, string] => [name, dir]),
    );
  }

  /** All or nothing: with one invalid profile the previous ones stay. */
  async setInstalledAgentPlugins(packages: readonly AgentPluginPackage[]): Promise<void> {
    const read = await loadFrontMatterReader();
    const profiles = new Map<string, AgentProfile>();
    for (const { name: plugin, content } of packages) {
      for (const { name: agent } of content.components.agents ?? []) {
        const name = `${PLUGIN_PREFIX}${plugin}:${agent}`;
        const fail = (problem: string): never => {
          throw new Error(`installed agent plugin profile ${name} ${problem}`);
        };
        const path = `ai.zentrava.qor/agents/${agent}/${PROFILE_DOCUMENT}`;
        const file = content.files.find((candidate) => candidate.path === path) ?? fail('is missing AGENTS.md');
        const document = read(Buffer.from(file.data).toString('utf8'));
        const profile = profileOf(document, name, `agent-plugin://${plugin}/${agent}/${PROFILE_DOCUMENT}`);
        if (document.fields.name !== agent || profile.body === '' || isTooLong(profile.body)) {
          fail('has invalid frontmatter');
        }
        if (profiles.has(name)) throw new Error(`duplicate installed agent plugin profile ${name}`);
        profiles.set(name, profile);
      }
    }
    this.#agentPluginProfiles = profiles;
  }

  async list(): Promise<AgentProfile[]> {
    const packageDirs = this.#packageDirs;
    const agentPluginProfiles = this.#agentPluginProfiles;
    const profiles = new Map((await this.listUser()).map((profile) => [profile.name, profile]));
    for (const [name, folder] of packageDirs) {
      const profile = profiles.has(name) ? null : await this.readPackageProfile(name, folder);
      if (profile) profiles.set(name, profile);
    }
    return [...profiles.values(), ...agentPluginProfiles.values()];
  }

  async load(name: string): Promise<AgentProfile | null> {
    if (name.startsWith(PLUGIN_PREFIX)) return this.#agentPluginProfiles.get(name) ?? null;
    if (!isAllowedName(name)) return null;
    return (await this.list()).find((profile) => profile.name === name) ?? null;
  }

  async userProfileFile(name: string): Promise<string | null> {
    return (await this.listUser()).findLast((profile) => profile.name === name)?.filePath ?? null;
  }

  async listUser(): Promise<AgentProfile[]> {
    const folder = await realpath(this.userDir).catch(() => resolve(this.userDir));
    const profiles: AgentProfile[] = [];
    for (const entry of await entriesOf(this.userDir)) {
      const profile = await this.#readUserEntry(folder, entry);
      if (profile) profiles.push(profile);
    }
    return profiles;
  }

  async #readUserEntry(folder: string, entry: Dirent): Promise<AgentProfile | null> {
    const candidate = this.agentCandidate(entry);
    if (!candidate) return null;
    const { baseName, filePath } = candidate;
    if (!isAllowedName(baseName)) {
      log.warn('agent profile scan: rejected non-allowlist entry: %s', entry.name);
      return null;
    }
    const file = await realpath(filePath).catch((error: unknown) => {
      if (!isMissing(error)) log.warn('agent profile scan: realpath failed for %s: %s', filePath, error);
    });
    if (file === undefined) return null;
    if (!isPathWithin(folder, file)) {
      log.warn('agent profile scan: rejected traversal — %s -> %s escapes %s', filePath, file, folder);
      return null;
    }
    const bytes = this.#trustedDocument(entry);
    try {
      return bytes ? await this.readProfile(file, baseName, bytes.toString('utf8')) : null;
    } catch (error) {
      log.warn('agent profile load failed for %s: %s', file, error);
      return null;
    }
  }

  /** What was judged, not what the disk holds a moment later. */
  #trustedDocument(entry: Dirent): Buffer | undefined {
    try {
      const content = readTrustedConfigEntry(join(this.userDir, entry.name));
      if (content.status === 'untrusted') {
        log.warn('agent profile %s is waiting for review and is not loaded', entry.name);
      }
      if (content.status !== 'trusted') return undefined;
      return content.kind === 'file' ? content.bytes : content.files.get(PROFILE_DOCUMENT);
    } catch (error) {
      log.warn('agent profile %s unreadable: %s', entry.name, error);
      return undefined;
    }
  }

  agentCandidate(entry: Dirent): { baseName: string; filePath: string } | null {
    const path = join(this.userDir, entry.name);
    if (entry.isDirectory()) return { baseName: entry.name, filePath: join(path, PROFILE_DOCUMENT) };
    if (!entry.isFile() || !/\.md$/i.test(entry.name)) return null;
    return { baseName: entry.name.slice(0, -'.md'.length), filePath: path };
  }

  async readPackageProfile(name: string, dir: string): Promise<AgentProfile | null> {
    try {
      const folder = await realpath(dir);
      const file = await realpath(join(folder, PROFILE_DOCUMENT));
      const profile = isPathWithin(folder, file) ? await this.readProfile(file, name) : null;
      return profile?.name === name ? profile : null;
    } catch (error) {
      log.warn('agent package %s unreadable: %s', name, error);
      return null;
    }
  }

  async readProfile(filePath: string, fallbackName: string, text?: string): Promise<AgentProfile | null> {
    const read = await loadFrontMatterReader();
    const document = read(text ?? (await readFile(filePath, 'utf8')));
    const name = textOf(document.fields.name) ?? fallbackName;
    if (!isAllowedName(name)) {
      log.warn('agent profile scan: rejected non-allowlist frontmatter name "%s" in %s', name, filePath);
      return null;
    }
    const profile = profileOf(document, name, filePath);
    if (!isTooLong(profile.body)) return profile;
    log.warn('agent profile scan: rejected oversized body for %s (>%s bytes)', filePath, MAX_PROFILE_BODY_BYTES);
    return null;
  }
}

const isTooLong = (body: string): boolean => Buffer.byteLength(body) > MAX_PROFILE_BODY_BYTES;

async function entriesOf(folder: string): Promise<Dirent[]> {
  try {
    const entries = await readdir(folder, { withFileTypes: true });
    return entries.toSorted((a, b) => a.name.localeCompare(b.name, 'en'));
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}
