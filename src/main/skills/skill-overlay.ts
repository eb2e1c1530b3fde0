/*
 * Keeps in memory, for each session, what is needed to find the files of the skills loaded there.
 * Entries stand under the approvalKey or, without one, under the name, and they go when the
 * session is cleared or their plugin generation is withdrawn. Nothing is written to disk.
 */
import type { SkillDocument } from './skill-document.ts';

export type LoadedSkillEntry = Pick<
  SkillDocument,
  'name' | 'pluginOwner' | 'agentPluginOwner' | 'resources' | 'filePath'
>;

/** Which skills each conversation has loaded. Only their files can be read there. */
export class SkillOverlay {
  readonly #bySession = new Map<string, Map<string, LoadedSkillEntry>>();

  /** A newer version of a skill takes the place of the older one. */
  register(sessionId: string, skill: SkillDocument): void {
    if (sessionId === '') return;
    const entries = this.#bySession.get(sessionId) ?? new Map<string, LoadedSkillEntry>();
    this.#bySession.set(sessionId, entries);
    const key = skill.approvalKey ?? skill.name;
    // Keys differ between versions, so setting the new one would leave the old beside it. If a
    // stands under k1 and arrives with k2, k1 is deleted first; the same key is simply
    // overwritten.
    for (const [other, { name }] of entries) if (name === skill.name && other !== key) entries.delete(other);
    const { name, pluginOwner, agentPluginOwner, resources, filePath } = skill;
    entries.set(key, { name, pluginOwner, agentPluginOwner, resources, filePath } as LoadedSkillEntry);
  }

  list(sessionId: string): LoadedSkillEntry[] {
    // A new array, so a caller can change it without touching the overlay.
    return [...(this.#bySession.get(sessionId)?.values() ?? [])];
  }

  clear(sessionId: string): void {
    this.#bySession.delete(sessionId);
  }

  clearPluginGeneration(pluginId: string, generationId: string): void {
    for (const [sessionId, entries] of this.#bySession) {
      for (const [key, { pluginOwner: owner }] of entries) {
        if (owner?.pluginId === pluginId && owner.generationId === generationId) entries.delete(key);
      }
      // A session that has lost its last entry is dropped, so no empty maps pile up.
      if (entries.size === 0) this.#bySession.delete(sessionId);
    }
  }
}
