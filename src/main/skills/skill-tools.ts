/*
 * Builds the agent tools through which a conversation loads skills, lists them and reads the files
 * bundled with them. Listing asks the store directly, while reading goes first to the overlay,
 * which holds what each session has loaded, and then to the store method that fits the origin of
 * the skill. A read therefore works only after a load in the same session, and only for a path
 * that the loaded entry lists. Bad input is refused in the tool's answer, and an error thrown
 * during a read becomes such a refusal too.
 */
import { t } from '../../i18n/runtime.ts';
import { definedFields } from '../../shared/defined-fields.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { type AgentTool, agentTool, answer, refuse, sessionIdOf, trimmed } from '../tools/agent-tool.ts';
import { createLogger } from '../logging/logger.ts';
import { type AcquireSkillGeneration, PLUGIN_SELECTOR, SKILL_NAME } from './packaged-skills.ts';
import type { SkillResourceContent } from './skill-document.ts';
import { createSkillLoadTool, type SkillLoadNeeds } from './skill-load.ts';
import type { LoadedSkillEntry, SkillOverlay } from './skill-overlay.ts';
import type { SkillStore } from './skill-store.ts';

const log = createLogger('skills');

export const createSkillTools = (needs: SkillLoadNeeds): AgentTool[] => [
  createSkillLoadTool(needs),
  createSkillListTool(needs.store),
  createSkillReadTool(needs),
];

const createSkillListTool = (store: SkillStore): AgentTool =>
  agentTool({
    name: 'skill_list',
    description: t('be_skillList.toolDescription'),
    category: 'read',
    async execute() {
      const skills = await store.list();
      // The store also returns each body, which is left out here: the model gets that text through
      // skill_load.
      return answer({
        skills: skills.map(({ name, description, triggers }) => definedFields({ name, description, triggers })),
      });
    },
  });

interface SkillReadNeeds {
  readonly store: SkillStore;
  readonly overlay: SkillOverlay;
  readonly acquirePluginGeneration?: AcquireSkillGeneration | undefined;
}

const createSkillReadTool = (needs: SkillReadNeeds): AgentTool =>
  agentTool({
    name: 'skill_read',
    description: t('be_skillRead.toolDescription'),
    category: 'read',
    required: ['skillName', 'resourcePath'],
    properties: {
      skillName: { type: 'string', description: t('be_skillRead.skillNameDescription') },
      resourcePath: { type: 'string', description: t('be_skillRead.resourcePathDescription') },
    },
    async execute(input, context) {
      // Trimmed before any comparison, so 'a.txt ' finds the listed 'a.txt'. Nothing else is
      // normalized: './a.txt' is another string and is refused below.
      const [name, path] = [trimmed(input['skillName']), trimmed(input['resourcePath'])];
      if (!name || !path) return refuse('skillName and resourcePath are required');
      if (!SKILL_NAME.test(name)) return refuse(`invalid skillName: must match ${SKILL_NAME.source}`);
      const sessionId = sessionIdOf(context);
      if (!sessionId) return refuse('skill_read: missing sessionId in tool execution context');
      // The entry is what the load recorded, with its owner, and not the present state of the
      // store. readResource relies on that to notice a change since then.
      const entry = needs.overlay.list(sessionId).find((skill) => skill.name === name);
      if (!entry) {
        const call = `call skill_load({ skillName: "${name}" }) first`;
        return refuse(`skill not read in this conversation session: ${call}`);
      }
      if (!entry.resources.some((resource) => resource.path === path)) {
        return refuse(`resource not listed for ${name}: ${path}`);
      }
      try {
        const resource = await readResource(needs, entry, path);
        return resource ? answer({ skillName: name, ...resource }) : refuse(`resource not found: ${path}`);
      } catch (error) {
        log.warn(`skill_read rejected ${name}/${path}: %s`, errorMessageOf(error));
        return refuse(errorMessageOf(error));
      }
    },
  });

async function readResource(
  { store, acquirePluginGeneration }: SkillReadNeeds,
  { name, pluginOwner, agentPluginOwner, filePath }: LoadedSkillEntry,
  path: string,
): Promise<SkillResourceContent | null> {
  // The form of the name picks the source: 'agent-plugin:k:s' is read from an installed package,
  // 'plugin:p:a' from a plugin generation, and a name such as 's' by its file path.
  if (name.startsWith('agent-plugin:')) {
    if (!agentPluginOwner) throw new Error('skill package identity is missing');
    return store.readAgentPluginResource(name, agentPluginOwner, path);
  }
  // Without a match the empty array leaves both ids undefined, which leads to the user's own and
  // other file-based skills.
  const [, pluginId, localId] = PLUGIN_SELECTOR.exec(name) ?? [];
  if (pluginId === undefined || localId === undefined) {
    return store.readUserResource({ filePath, ...(pluginOwner && { pluginOwner }) }, path);
  }
  if (!acquirePluginGeneration) throw new Error('skill_read: plugin generation access unavailable');
  const { generation, release } = await acquirePluginGeneration({ pluginId, localId });
  try {
    const { generationId, pluginVersion } = generation;
    // A skill loaded from g1 gets no files from g2, since its text and its files would then belong
    // to different versions. An entry without an owner fails here as well.
    if (pluginOwner?.generationId !== generationId || pluginOwner.pluginVersion !== pluginVersion) {
      throw new Error('skill generation changed since load; call skill_load again');
    }
    return store.readPluginResource(generation, name, path);
  } finally {
    // Runs after the mismatch error too, so a refused read does not keep the generation held.
    release();
  }
}
