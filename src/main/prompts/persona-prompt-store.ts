import { existsSync } from 'node:fs';
import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError } from '../../shared/coded-error.ts';
import { definedFields } from '../../shared/defined-fields.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { KeyedQueue } from '../../shared/keyed-queue.ts';
import { type FrontMatter, loadFrontMatterReader } from '../conversation/prompt/front-matter.ts';
import { writeUtf8FileAtomic } from '../files/atomic-write.ts';
import { packagedDocumentPath } from '../home/documents/packaged-documents.ts';
import { isMissing } from '../home/pinned-folder.ts';
import { qorHome } from '../home/qor-home.ts';
import { createLogger } from '../logging/logger.ts';

// The roles that the agent can take for a message, a document each in the user's home: its name as front matter, and what
// the system prompt is to say as its text.
const log = createLogger('persona-prompts');

export const MAX_PERSONA_PROMPT_BYTES = 64 * 1024;

/** In any language, but nothing that leads out of a folder. */
const ID = /^[\p{L}\p{N}][\p{L}\p{M}\p{N}._-]{0,79}$/u;

export const isPersonaPromptId = (value: unknown): value is string => typeof value === 'string' && ID.test(value);

export interface StoredPersonaPrompt {
  id: string;
  name: string;
  description?: string;
  systemPromptAdd: string;
  filePath: string;
  /** The installed package that it came with. */
  origin?: string;
}

export interface PersonaPromptTemplate {
  id: string;
  name: string;
  packageName: string;
  description?: string;
  argumentHint?: string;
}

export interface PersonaPromptDraft {
  /** Without one it is a new prompt. */
  id?: string;
  name: string;
  systemPromptAdd: string;
}

export class PersonaPromptStore {
  readonly #folder: string;
  readonly #changes = new KeyedQueue();

  constructor(folder: string = join(qorHome(), 'prompts')) {
    this.#folder = folder;
  }

  async list(): Promise<StoredPersonaPrompt[]> {
    const found = await Promise.all((await this.#ids()).map((id) => this.#read(id)));
    return found.filter((prompt) => prompt !== null);
  }

  /** Throws for an id that could be none. */
  async get(id: string): Promise<StoredPersonaPrompt | null> {
    if (!isPersonaPromptId(id)) throw new CodedError('invalid-persona-prompt-id');
    return (await this.#ids()).includes(id) ? this.#read(id) : null;
  }

  /** Packages bring them; the user's own prompts are all roles. */
  listTemplates(): PersonaPromptTemplate[] {
    return [];
  }

  save({ id, name, systemPromptAdd }: PersonaPromptDraft): Promise<StoredPersonaPrompt> {
    return this.#changes.run(this.#folder, async () => {
      if (id !== undefined && !isPersonaPromptId(id)) throw new CodedError('invalid-persona-prompt-id');
      const chosen = id ?? freeId(name, await this.#ids());
      const { fields } = (await this.#document(chosen)) ?? { fields: {} };
      const { stringify } = await import('yaml');
      const text = `---\n${stringify({ ...fields, name })}---\n\n${systemPromptAdd.trim()}\n`;
      await writeUtf8FileAtomic(this.#path(chosen), text);
      const saved = await this.#read(chosen);
      if (!saved) throw new CodedError('persona-prompt-not-saved');
      return saved;
    });
  }

  /** Answers whether there was one. */
  delete(id: string): Promise<boolean> {
    return this.#changes.run(this.#folder, async () => {
      if (!(await this.get(id))) return false;
      // A missing document of the application comes back with the next start. An empty one stays away.
      if (existsSync(packagedDocumentPath(`prompts/${id}.md`))) await writeUtf8FileAtomic(this.#path(id), '');
      else await rm(this.#path(id));
      return true;
    });
  }

  #path = (id: string): string => join(this.#folder, `${id}.md`);

  async #ids(): Promise<string[]> {
    try {
      const entries = await readdir(this.#folder, { withFileTypes: true });
      return entries
        .filter((entry) => entry.isFile() && entry.name.endsWith('.md')) // a link could show any file of the user
        .map(({ name }) => name.slice(0, -'.md'.length))
        .filter(isPersonaPromptId)
        .toSorted((a, b) => a.localeCompare(b, 'en'));
    } catch (error) {
      if (isMissing(error)) return [];
      throw error;
    }
  }

  async #read(id: string): Promise<StoredPersonaPrompt | null> {
    const document = await this.#document(id);
    const systemPromptAdd = document?.body.trim();
    if (!document || !systemPromptAdd) return null;
    const { name, description } = document.fields;
    return definedFields({
      id,
      name: textOf(name) ?? id,
      description: textOf(description),
      systemPromptAdd,
      filePath: this.#path(id),
    });
  }

  async #document(id: string): Promise<FrontMatter | null> {
    try {
      const bytes = await readFile(this.#path(id));
      if (bytes.length > MAX_PERSONA_PROMPT_BYTES) throw new Error(`more than ${MAX_PERSONA_PROMPT_BYTES} bytes`);
      return (await loadFrontMatterReader())(bytes.toString('utf8'));
    } catch (error) {
      if (!isMissing(error)) log.warn('persona prompt %s cannot be used: %s', id, errorMessageOf(error));
      return null;
    }
  }
}

const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' && value.trim() !== '' ? value.trim() : undefined;

function freeId(name: string, taken: readonly string[]): string {
  const words =
    name
      .normalize('NFC')
      .toLowerCase()
      .match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  const plain =
    words
      .join('-')
      .slice(0, 60)
      .replace(/^\p{M}+/u, '') || 'prompt';
  const names = new Set(taken.map((id) => id.toLowerCase()));
  for (let n = 1; ; n += 1) {
    const id = n === 1 ? plain : `${plain}-${n}`;
    if (!names.has(id)) return id;
  }
}
