/*
 * Settles which project a conversation works in and writes it to the loop's session fields and to
 * the system prompt in one go, so that the two agree. The host may confirm, rename or replace the
 * wished project before anything is written.
 */
import { projectBasename } from '../../../shared/project-names.ts';
import type { ProjectOptions } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';

export function bindProject(loop: ConversationLoop, options: ProjectOptions): void {
  const { isDefaultProjectRoot, systemPromptBuilder } = loop.deps;
  const { projectRoot, projectName, isDefault } = allowedProject(loop, options);
  // Without a root the flag is false, even if the options claim a default project.
  const isDefaultProject =
    Boolean(projectRoot) && (isDefault === true || isDefaultProjectRoot?.(projectRoot!) === true);
  loop.sessionProjectRoot = projectRoot || null;
  loop.sessionProjectName = projectName || null;
  loop.sessionProjectIsDefault = isDefaultProject;
  // Replaces the list, so folders added earlier are gone, and a caller that wants to keep them has
  // to add them again.
  loop.sessionAdditionalDirectories = projectRoot ? [projectRoot] : [];
  systemPromptBuilder?.setProjectContext(
    projectRoot
      ? {
          projectRoot,
          projectName: projectName || projectBasename(projectRoot),
          ...(isDefaultProject && { isDefault: true }),
        }
      : null,
  );
}

/** A folder that is no longer the user's to work in gives way to the default project, name and all. */
function allowedProject({ deps }: ConversationLoop, options: ProjectOptions): ProjectOptions {
  const { projectRoot, projectName } = options;
  if (!projectRoot || !deps.authorizeProject) return options;
  const allowed = deps.authorizeProject(projectRoot, projectName || undefined);
  if (!allowed) return deps.getDefaultProject?.() ?? {};
  return {
    projectRoot: allowed.projectRoot,
    projectName: allowed.projectName ?? projectName,
    isDefault: allowed.isDefault ?? options.isDefault,
  };
}
