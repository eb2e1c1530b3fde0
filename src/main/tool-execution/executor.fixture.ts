/*
 * Runs tool calls through a real executor, registry and permission manager in a throwaway folder,
 * for tests. `startExecutor` points QOR_HOME into that folder and replaces the approval gate, the
 * audit log and the project rules with in-memory versions, whose arrays fill up as calls run.
 * `run` then builds a call with a fresh id, executes it alone and returns its one result. Disposal
 * puts the environment variable back and deletes the folder, so the caller has to dispose of what
 * it starts. QOR_HOME belongs to the whole process: of two executors alive at once, the later one
 * sets it for both.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ApprovalChoice } from '../../shared/approval.ts';
import type { ApprovalDecision, ApprovalRequest, ProjectRules } from '../permissions/contracts.ts';
import type { PermissionManager } from '../permissions/permission-manager.ts';
import { managerOf } from '../permissions/permission-manager.fixture.ts';
import { isIssuedUserOwnedBrowserScope } from '../permissions/users-browser-scope.ts';
import type { AuditLog } from './audit/audit-writer.ts';
import type { ExecuteOptions, ToolRecord, ToolUse } from './contracts.ts';
import type { PermissionsOfCalls, ToolExecutorServices } from './ports.ts';
import { ToolExecutor } from './tool-executor.ts';
import { createDynamicTool, type ToolDeclaration } from './registry/tool-record.ts';
import { ToolRegistry } from './registry/tool-registry.ts';

/**
 * A plain choice answers every request alike; a function sees the request and can decide case by
 * case.
 */
type Answer = ApprovalChoice | ((request: ApprovalRequest) => Promise<ApprovalDecision> | ApprovalDecision);

export interface TestExecutor extends Disposable {
  readonly executor: ToolExecutor;
  readonly manager: PermissionManager;
  readonly registry: ToolRegistry;
  readonly project: string;
  /** What the user was asked. */
  readonly questions: ApprovalRequest[];
  readonly rows: Record<string, unknown>[];
  readonly permissionRows: Record<string, unknown>[];
  run(name: string, input?: Record<string, unknown>, options?: ExecuteOptions): ReturnType<typeof runOne>;
}

/**
 * Counted for the module and not per executor, so two executors in one test file never hand out
 * the same id.
 */
let lastId = 0;
export const callOf = (name: string, input: Record<string, unknown> = {}): ToolUse => {
  lastId += 1;
  return { id: `call-${lastId}`, name, input };
};

/**
 * The defaults come first, so a given field replaces its default, `execute` included. A tool named
 * `peek` without its own `execute` answers `peek ran`.
 */
export const tool = (fields: Partial<ToolDeclaration> & { name: string }): ToolRecord =>
  createDynamicTool({
    description: '',
    source: 'builtin',
    category: 'read',
    jsonSchema: { type: 'object' },
    execute: async () => ({ output: `${fields.name} ran`, isError: false }),
    ...fields,
  });

/** Real decisions, real rows, and a user who always gives the same answer. */
export function startExecutor(
  tools: readonly ToolRecord[],
  {
    answer = 'deny-once',
    audit = {},
    ...services
  }: Partial<ToolExecutorServices> & { answer?: Answer; audit?: Partial<AuditLog> } = {},
): TestExecutor {
  // On some systems the temporary folder is a symbolic link. Resolving it here keeps `project`
  // equal to paths that are resolved later.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'qor-executor-')));
  const project = join(root, 'project');
  const usualHome = process.env.QOR_HOME;
  // Set before the manager is built, so that whatever looks up the variable from here on lands in
  // the throwaway folder.
  process.env.QOR_HOME = join(root, 'home');
  mkdirSync(join(root, 'home', 'permissions'), { recursive: true, mode: 0o700 });
  mkdirSync(project);
  // A project without rules of its own: loading succeeds, the revision stays 0, and adding or
  // removing changes nothing.
  const projectRuleScopes: ProjectRules = {
    ensureLoaded: async () => projectRuleScopes.stateFor(project),
    stateFor: () => ({ ok: true, projectRoot: project, rules: [] }),
    getRevision: () => 0,
    addRule: async () => undefined,
    removeRule: async () => undefined,
  };
  const manager = managerOf({ projectRuleScopes, isIssuedBrowserScope: isIssuedUserOwnedBrowserScope });
  const registry = new ToolRegistry();
  registry.registerBatch(tools);
  const questions: ApprovalRequest[] = [];
  const rows: Record<string, unknown>[] = [];
  const permissionRows: Record<string, unknown>[] = [];
  const executor = new ToolExecutor({
    toolRegistry: registry,
    permissionManager: manager as PermissionsOfCalls,
    approvalGate: {
      async requestAndWait(request) {
        // Recorded before the answer is worked out, so a question is listed even when the answer
        // function throws.
        questions.push(request);
        return typeof answer === 'function' ? answer(request) : { requestId: request.id, choice: answer };
      },
    },
    auditLogger: {
      // Members of `audit` replace these one by one, for example to let a single write fail; an
      // `auditLogger` among the services replaces them as a whole.
      log: (row) => void rows.push(row as Record<string, unknown>),
      preparePermissionAudit: async () => undefined,
      assertPermissionAuditWritable: () => undefined,
      appendPermissionAuditEntry: async (entry) => permissionRows.push(entry),
      ...audit,
    },
    ...services,
  });
  const run: TestExecutor['run'] = (name, input, options) =>
    runOne(executor, callOf(name, input), { executionCwd: project, ...options });
  return {
    executor,
    manager,
    registry,
    project,
    questions,
    rows,
    permissionRows,
    run,
    [Symbol.dispose]() {
      // Assigning undefined to an environment variable would store the text "undefined", hence the
      // delete.
      if (usualHome === undefined) delete process.env.QOR_HOME;
      else process.env.QOR_HOME = usualHome;
      rmSync(root, { recursive: true, force: true });
    },
  };
}

/**
 * Options of the caller win over these defaults. A given `permissionContext` replaces the default
 * one whole and is not merged with it.
 */
async function runOne(executor: ToolExecutor, toolUse: ToolUse, options: ExecuteOptions) {
  const results = await executor.executeAll([toolUse], {
    sessionId: 'session',
    permissionContext: { trustOrigin: 'user-keyboard' },
    ...options,
  });
  return results[0]!;
}
