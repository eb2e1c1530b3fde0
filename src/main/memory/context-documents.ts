/*
 * Holds the texts of three home documents and of the memory index, so that a prompt reads fields
 * and not the disk. All of them are empty until `load` has run; `loadIndex` renews the index
 * alone. Edits go through `write` or `replace`, which touch the file first and the kept copy after
 * it.
 */
import { join } from 'node:path';
import { type HomeDocument, homeDocument } from '../home/documents/home-document.ts';
import { AGENTS_CUSTOM_DOC_NAME, AGENTS_DOC_NAME } from '../home/qor-home.ts';

const USER_PREFERENCES_NAME = 'user-preferences.md';

export type ContextDocumentName = 'agentsMd' | 'agentsCustomMd' | 'userPreferences';

interface DocumentNeeds {
  home: string;
  indexPath: string;
  readIndex: () => string;
}

/** What every conversation begins with. Prompts are made all the time, so the texts are kept until somebody changes them. */
export class ContextDocuments {
  readonly paths: readonly string[];
  readonly #files: Readonly<Record<ContextDocumentName, HomeDocument>>;
  readonly #needs: DocumentNeeds;
  #texts: Readonly<Record<ContextDocumentName, string>> = { agentsMd: '', agentsCustomMd: '', userPreferences: '' };
  #index = '';

  constructor(needs: DocumentNeeds) {
    const { home, indexPath } = needs;
    const names = [AGENTS_DOC_NAME, AGENTS_CUSTOM_DOC_NAME, USER_PREFERENCES_NAME];
    this.#needs = needs;
    this.#files = {
      agentsMd: homeDocument(AGENTS_DOC_NAME, home),
      agentsCustomMd: homeDocument(AGENTS_CUSTOM_DOC_NAME, home),
      userPreferences: homeDocument(USER_PREFERENCES_NAME, home),
    };
    // The index is listed by its path only; its text comes from `readIndex`.
    this.paths = [...names.map((name) => join(home, name)), indexPath];
  }

  get memoryIndex(): string {
    return this.#index;
  }

  get(name: ContextDocumentName): string {
    return this.#texts[name];
  }

  load(): void {
    const { agentsMd, agentsCustomMd, userPreferences } = this.#files;
    // All three reads finish before the assignment, so one that throws leaves the earlier texts
    // whole.
    this.#texts = {
      agentsMd: agentsMd.read(),
      agentsCustomMd: agentsCustomMd.read(),
      userPreferences: userPreferences.read(),
    };
    this.loadIndex();
  }

  loadIndex(): void {
    this.#index = this.#needs.readIndex();
  }

  async write(name: ContextDocumentName, text: string): Promise<void> {
    await this.#files[name].write(text);
    // Reached only when the write succeeded. The spread is taken after the wait, so a change of
    // another document made meanwhile is not undone.
    this.#texts = { ...this.#texts, [name]: text };
  }

  async replace(name: ContextDocumentName, expected: string, text: string): Promise<boolean> {
    const isReplaced = await this.#files[name].replace(expected, text);
    // Read again even when nothing was replaced: the kept copy then takes in what the file really
    // says.
    this.#texts = { ...this.#texts, [name]: this.#files[name].read() };
    return isReplaced;
  }
}
