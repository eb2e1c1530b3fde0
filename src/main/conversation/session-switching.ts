import { randomUUID } from 'node:crypto';
import type { ProjectOptions } from './contracts.ts';
import type { ConversationLoop } from './conversation-loop.ts';
import type { SessionKind } from './loop-state.ts';

/** For a conversation that has just been built: there is no session to leave, so no lease is asked for. */
export function initializeConversation(loop: ConversationLoop, kind: SessionKind, project: ProjectOptions = {}): void {
  loop.replaceSessionIdentity(randomUUID());
  loop.sessionKind = kind;
  loop.resetSessionState();
  bindProject(loop, project);
  void loop.resetSessionModelOverride();
  loop.rebindTracer();
}

export function bindProject(loop: ConversationLoop, options: ProjectOptions): void {
  const { authorizeProject, getDefaultProject, isDefaultProjectRoot } = loop.deps;
  const given = { projectRoot: options.projectRoot || undefined, projectName: options.projectName || undefined };
  // A folder that is no longer the user's to work in gives way to the default project, name and all.
  const allowed =
    given.projectRoot && authorizeProject
      ? (authorizeProject(given.projectRoot, given.projectName) ?? getDefaultProject?.())
      : given;
  const projectRoot = allowed?.projectRoot ?? null;
  const isStillGiven = projectRoot === given.projectRoot;
  const projectName = allowed?.projectName ?? (isStillGiven ? given.projectName : undefined) ?? null;

  loop.sessionProjectRoot = projectRoot;
  loop.sessionProjectName = projectName;
  loop.sessionProjectIsDefault =
    projectRoot !== null && (options.isDefault === true || isDefaultProjectRoot?.(projectRoot) === true);
  loop.sessionAdditionalDirectories = projectRoot === null ? [] : [projectRoot];
}
