import { isRecord } from '../../../shared/is-record.ts';
import { type Refusal, refusal } from '../../conversation/chat-service/contracts.ts';
import { resolveAuthorizedWorkspaceProject } from '../../workspace/authorized-projects.ts';

export interface ProjectScopeOptions {
  projectRoot?: string;
  projectName?: string;
  /** What belongs to no project shows in the default one. */
  includeUnscoped?: true;
}

const MAX_ROOT_CHARS = 4_096;
const MAX_NAME_CHARS = 256;

const isAbsentOrShort = (value: unknown, max: number): value is string | undefined =>
  value === undefined || (typeof value === 'string' && value.length <= max);

/** The project that a window asks about, under the root and name that the host knows it by. Nothing is asked of no record. */
export function parseProjectScopeOptions(value: unknown): { ok: true; options: ProjectScopeOptions } | Refusal {
  if (!isRecord(value)) return { ok: true, options: {} };
  const { projectRoot: root, projectName: name } = value;
  if (!isAbsentOrShort(root, MAX_ROOT_CHARS) || !isAbsentOrShort(name, MAX_NAME_CHARS)) {
    return refusal('project-not-allowed');
  }
  const { project, authorized } = resolveAuthorizedWorkspaceProject(root);
  if (!authorized || !project) return refusal('project-not-allowed');
  const { projectRoot, projectName, isDefault } = project;
  return { ok: true, options: { projectRoot, projectName, ...(isDefault && { includeUnscoped: true }) } };
}
