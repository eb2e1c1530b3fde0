/*
 * Turns the dependencies and the current state of a conversation into the texts that make up its
 * system prompt. Each entry of the table builds one section on its own from the same two arguments
 * and changes neither. A builder with nothing to say returns an empty string. Text from projects,
 * servers, plugins and the like goes through `fenced`, which keeps it inside a named block below
 * the host's introduction.
 */
import { t } from '../../../i18n/runtime.ts';
import { readBoundedTextWindow } from '../../../shared/text-window.ts';
import { fenced, REFERENCE_DATA } from './fence.ts';
import { userInstructions, userKnowledge } from './home-sources.ts';
import { discoverProjectAgentsMd } from './project-instructions.ts';
import type { PromptState, SystemPromptBuilderDeps } from './prompt-inputs.ts';
import { shellExecutionEnvironment } from './shell-environment.ts';

// The sections of a system prompt. What changes seldom stands first, because providers reuse the unchanged beginning of
// a prompt; the role that the user picked has the last word.
interface BuiltInSource {
  /**
   * The ids rise in the order of the table, with gaps between them; a new section needs an id that
   * fits its place.
   */
  id: number;
  name: string;
  build: (deps: SystemPromptBuilderDeps, state: PromptState) => string;
}

/**
 * Together with `MAX_LISTED` this holds the descriptions of one list to about 24,000 characters,
 * however many skills or plugins are installed.
 */
const MAX_DESCRIPTION_CHARS = 240;
const MAX_LISTED = 100;
const MAX_GUIDANCE_CHARS = 4_000;

export const BUILT_IN_SOURCES: readonly BuiltInSource[] = [
  { id: 100, name: 'base-instruction', build: (deps) => deps.getBaseInstruction().trim() },
  { id: 110, name: 'ground-rules', build: () => t('be_systemPromptBuilder.groundRules') },
  { id: 120, name: 'answer-marks', build: answerMarks },
  { id: 200, name: 'user-instructions', build: ({ memoryManager }) => userInstructions(memoryManager) },
  { id: 210, name: 'user-knowledge', build: (deps, state) => userKnowledge(deps.memoryManager, state.projectContext) },
  { id: 300, name: 'workspace', build: (_, { projectContext }) => workspace(projectContext) },
  { id: 310, name: 'project-instructions', build: (_, { projectContext }) => projectInstructions(projectContext) },
  { id: 320, name: 'indexed-documents', build: (_, { indexedDocsContext }) => indexedDocuments(indexedDocsContext) },
  { id: 400, name: 'shell-execution', build: shellExecution },
  { id: 410, name: 'skills', build: skills },
  { id: 420, name: 'plugins', build: plugins },
  { id: 430, name: 'mcp-guidance', build: mcpGuidance },
  { id: 440, name: 'app-context', build: appContext },
  { id: 500, name: 'role', build: role },
];

/**
 * Routine mode goes first and replaces all other marks, even where no user is being answered. Only
 * an explicit `false` turns the marks off, so an absent `isAnsweringUser` means a user. The title
 * is asked for while it is null; an empty title counts as one.
 */
function answerMarks({ isAnsweringUser }: SystemPromptBuilderDeps, { routineMode, sessionTitle }: PromptState): string {
  if (routineMode) return t('be_systemPromptBuilder.routineMode');
  if (isAnsweringUser === false) return '';
  return [
    t('be_systemPromptBuilder.suggestedReplies'),
    t('be_systemPromptBuilder.checkpointMark'),
    ...(sessionTitle === null ? [t('be_systemPromptBuilder.titleMark')] : []),
  ].join('\n');
}

function workspace(project: PromptState['projectContext']): string {
  if (!project) return '';
  // A folder's name may hold anything, line feeds too.
  const values = { root: JSON.stringify(project.projectRoot), name: JSON.stringify(project.projectName ?? '') };
  // The default project is described as a mere folder even if it has a name, and so is a project
  // whose name is missing or empty.
  return project.isDefault || !project.projectName
    ? t('be_systemPromptBuilder.workspaceFolder', values)
    : t('be_systemPromptBuilder.workspaceProject', values);
}

function projectInstructions(project: PromptState['projectContext']): string {
  if (!project) return '';
  // The files are read again at each build, so an edit shows in the next prompt.
  const { layers } = discoverProjectAgentsMd(project.projectRoot);
  if (layers.length === 0) return '';
  const text = layers.map(({ content }) => content).join('\n\n');
  // Discovery stops at the first layer that it has to cut, so only the last one can be truncated.
  const isCut = layers.at(-1)?.truncated;
  return fenced(
    {
      tag: 'qor-project-agents-context',
      attributes: { trust: 'project-provided' },
      lines: [
        t('be_systemPromptBuilder.projectAgentsContextIntro'),
        t('be_systemPromptBuilder.projectAgentsContextProvenance'),
        '',
      ],
    },
    isCut ? `${text}\n\n${t('be_systemPromptBuilder.projectAgentsContextTruncated')}` : text,
  );
}

function indexedDocuments(context: string): string {
  // A blank context yields the empty string itself, and with it no empty block.
  return context.trim() && fenced({ tag: 'qor-indexed-documents', lines: [REFERENCE_DATA] }, context.trim());
}

function shellExecution(deps: SystemPromptBuilderDeps): string {
  // Either shell tool is enough. Without one the execution settings are not even asked for, as the
  // model could not use them.
  const hasShell = ['bash', 'powershell'].some((name) => deps.toolRegistry.findByName(name));
  const execution = hasShell && deps.getShellExecution?.();
  return execution ? shellExecutionEnvironment(execution) : '';
}

function skills(deps: SystemPromptBuilderDeps): string {
  // Skills are named only where the model has the tool to load them.
  const available = deps.toolRegistry.findByName('skill_load') ? (deps.getAvailableSkills?.() ?? []) : [];
  const entries = available.map(({ name, description }) => ({ label: name, description }));
  return list('qor-skills', t('be_systemPromptBuilder.skillsIntro'), entries);
}

function plugins(deps: SystemPromptBuilderDeps, { toolScope }: PromptState): string {
  const { toolRegistry } = deps;
  const activatable = deps.getActivatablePluginIds?.();
  const offered = toolRegistry.findByName('request_plugin')
    ? deps
        .getPluginCards(toolRegistry)
        .filter(({ id, loadStatus }) => (activatable ? activatable.has(id) : loadStatus === 'loaded'))
        .filter(({ id, loadStatus }) => loadStatus !== 'failed' && !toolScope?.activePluginIds.has(id))
    : [];
  const entries = offered.map(({ id, name, description }) => ({
    label: id,
    description: description ? `${name}: ${description}` : name,
  }));
  // This does not depend on the list: the hint about hidden tools can stand alone when no plugin
  // is offered.
  const hasHiddenTools = toolScope?.deferral === true && toolRegistry.findByName('tool_search') !== undefined;
  return [
    list('qor-plugins', t('be_systemPromptBuilder.pluginsIntro'), entries),
    hasHiddenTools ? t('be_systemPromptBuilder.deferredTools') : '',
  ]
    .filter(Boolean)
    .join('\n\n');
}

function list(tag: string, intro: string, entries: readonly { label: string; description: string }[]): string {
  if (entries.length === 0) return '';
  // Descriptions are put on one line, since a line feed in them could pass for a further entry.
  // That happens before the cut, so runs of spaces do not use up the limit.
  const lines = entries
    .slice(0, MAX_LISTED)
    .map(({ label, description }) => `- ${label}: ${firstChars(oneLine(description), MAX_DESCRIPTION_CHARS)}`);
  // The rest is counted, not dropped silently: 130 entries give 100 lines and `- (+30)`.
  if (entries.length > MAX_LISTED) lines.push(`- (+${entries.length - MAX_LISTED})`);
  return fenced({ tag, lines: [intro] }, lines.join('\n'));
}

const firstChars = (text: string, maximum: number) => readBoundedTextWindow(text, 0, maximum).text;

const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim();

function mcpGuidance(deps: SystemPromptBuilderDeps, { toolScope }: PromptState): string {
  // Only an explicit `false` leaves the servers out; without a scope their guidance is included.
  const servers = toolScope?.includeMcp === false ? [] : (deps.mcpServerGuidanceProvider?.() ?? []);
  // Each server gets a block of its own, so that its words stay tied to its id and one long text
  // cannot use up the room of another.
  return servers
    .filter(({ instructions }) => instructions.trim() !== '')
    .map(({ serverId, instructions }) =>
      fenced(
        {
          tag: 'mcp-server-guidance',
          attributes: { server: serverId, trust: 'untrusted-server-data' },
          lines: [t('be_systemPromptBuilder.mcpServerGuidanceIntro')],
        },
        firstChars(instructions.trim(), MAX_GUIDANCE_CHARS),
      ),
    )
    .join('\n\n');
}

function appContext(deps: SystemPromptBuilderDeps, { appContextSessionId }: PromptState): string {
  // Both a session id and a provider are needed; if either is missing the section is empty.
  return appContextSessionId ? (deps.getAppModelContext?.(appContextSessionId) ?? '') : '';
}

function role(_: SystemPromptBuilderDeps, { activeRolePrompt }: PromptState): string {
  if (!activeRolePrompt) return '';
  const { name, systemPromptAdd } = activeRolePrompt;
  const lines = [t('be_systemPromptBuilder.roleIntro')];
  // The name travels as an attribute, apart from the role's text, which cannot close the block
  // early.
  return fenced({ tag: 'qor-role', attributes: { name }, lines }, systemPromptAdd);
}
