import type { IpcFailure } from '../../../contract/ipc-result.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { MemoryReadScope } from '../../memory/contracts.ts';
import { parseProjectScopeOptions } from '../chat/project-scope-options.ts';

/** Whose notes a window may see: without a project those that hold everywhere, and no project that the host does not know. */
export function parseReadScope(options: unknown): { ok: true; options: MemoryReadScope } | IpcFailure {
  const hasProject = isRecord(options) && options.projectRoot !== undefined && options.projectRoot !== '';
  return hasProject ? parseProjectScopeOptions(options) : { ok: true, options: {} };
}
