/*
 * Answers a window's request for the skill catalog with names and descriptions alone, leaving out
 * other catalog fields; without a skill store the list is empty.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { SkillStore } from '../../skills/skill-store.ts';
import type { Ipc } from '../handle.ts';

interface SkillsNeeds extends Pick<Ipc, 'handle'> {
  readonly skillStore?: Pick<SkillStore, 'listCatalogSync'>;
}

/** Windows name the skills that an agent can load. */
export function registerSkillsIpc({ handle, skillStore }: SkillsNeeds): void {
  handle(CHANNELS.skills.list, {}, () => ({
    skills: (skillStore?.listCatalogSync() ?? []).map(({ name, description }) => ({ name, description })),
  }));
}
