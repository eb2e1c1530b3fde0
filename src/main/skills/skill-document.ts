import { definedFields } from '../../shared/defined-fields.ts';
import { isRecord } from '../../shared/is-record.ts';
import { listOf, textOf } from '../conversation/prompt/agent-profile.ts';
import type { FrontMatter } from '../conversation/prompt/front-matter.ts';
import { createLogger } from '../logging/logger.ts';

// Instructions for one kind of work, as their author wrote them down: what they are for, the text, and the files beside it.

const log = createLogger('skills');

export const SKILL_DOCUMENT = 'SKILL.md';

export const SKILL_LIMITS = Object.freeze({
  /** A model reads the whole text at once. Packages may bring 8 KiB. */
  bodyBytes: 64 * 1024,
  resourceBytes: 256 * 1024,
  resources: 200,
  /** Entries that a search for resources looks at. */
  visitedEntries: 2_000,
  resourceDepth: 6,
  /** Of one folder, for the list that stands in every prompt. */
  catalogEntries: 500,
  /** The settings of a skill stand at its beginning. */
  catalogHeadChars: 16 * 1024,
});

export interface SkillResource {
  readonly path: string;
  readonly bytes: number;
}

export interface SkillResourceContent extends SkillResource {
  readonly content: string;
}

export interface PluginSkillOwner {
  readonly pluginId: string;
  readonly pluginVersion: string;
  readonly generationId: string;
  readonly localId: string;
  readonly fingerprint: string;
}

export interface AgentPluginSkillOwner {
  readonly packageName: string;
  readonly version: string;
  readonly digest: string;
}

interface SkillFrontMatter {
  readonly name: string;
  readonly description?: string;
  readonly triggers?: readonly string[];
  readonly license?: string;
  readonly compatibility?: string;
  readonly metadata?: Record<string, unknown>;
  readonly allowedTools?: string;
}

export interface SkillDocument extends Omit<SkillFrontMatter, 'description'> {
  readonly description: string;
  readonly body: string;
  readonly filePath: string;
  readonly resources: readonly SkillResource[];
  /** Changes with each version of a skill that comes in a package. */
  readonly approvalKey?: string;
  readonly pluginOwner?: PluginSkillOwner;
  readonly agentPluginOwner?: AgentPluginSkillOwner;
}

export type FrontMatterReader = (text: string) => FrontMatter;

const STRING_KEYS = ['name', 'description', 'license', 'compatibility', 'allowed-tools'] as const;

export function parseSkillFrontMatter(text: string, read: FrontMatterReader): { fm: SkillFrontMatter; body: string } {
  const { fields, body } = read(text);
  const head = text.slice(0, text.search(/\n---[ \t]*(?:\r?\n|$)/) + 1);
  for (const key of STRING_KEYS) warnUnquotedFrontMatterValue(head, key, fields);
  const triggers = listOf(fields['triggers']);
  const metadata = fields['metadata'];
  const fm: SkillFrontMatter = {
    name: textOf(fields['name']) ?? '',
    description: textOf(fields['description']),
    triggers: triggers.length > 0 ? triggers : undefined,
    license: textOf(fields['license']),
    compatibility: textOf(fields['compatibility']),
    metadata: isRecord(metadata) ? metadata : undefined,
    allowedTools: textOf(fields['allowed-tools']),
  };
  return { fm: definedFields(fm), body };
}

/** A "#" behind a space begins a comment, and its author sees the whole line and wonders. */
function warnUnquotedFrontMatterValue(head: string, key: string, fields: Record<string, unknown>): void {
  const value = fields[key];
  const raw = new RegExp(`^${key}:(.*)$`, 'm').exec(head)?.[1]?.trim();
  if (typeof value !== 'string' || !raw?.includes('#') || /^["'|>]/.test(raw) || value.trim() === raw) return;
  const name = textOf(fields['name']) ?? '<unnamed>';
  log.warn(
    `skill frontmatter: '${key}' of "${name}" read as ${JSON.stringify(value.trim())}, but the line carries ` +
      `${JSON.stringify(raw)} — an unquoted '#' starts a YAML comment; quote the value to keep it whole`,
  );
}

export const isTooLong = (body: string): boolean => Buffer.byteLength(body) > SKILL_LIMITS.bodyBytes;

/** Names of files as a skill lists them: below its folder, and on one line of a prompt. */
export const isSafeResourcePath = (path: string): boolean =>
  // oxlint-disable-next-line no-control-regex
  !/[\\:\0-\x1f\x7f\u2028\u2029]/.test(path) &&
  path.split('/').every((segment) => segment !== '' && segment !== '.' && segment !== '..');

export function assertResourcePath(path: string): void {
  if (!isSafeResourcePath(path)) throw new Error('invalid skill resource path');
}

export function resourceContent(path: string, content: string, bytes: number): SkillResourceContent {
  if (content.includes('\0')) throw new Error(`skill resource is not a text file: ${path}`);
  return { path, content, bytes };
}
