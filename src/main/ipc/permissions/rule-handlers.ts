import type { IpcFailure } from '../../../contract/ipc-result.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { parsePermissionRulesCommand } from '../../permissions/slash/permission-slash-parser.ts';
import { isRuleSpecifier, normalizeRuleSpecifierInput } from '../../permissions/rules/rule-specifier.ts';
import { newStoredRule } from '../../permissions/rules/stored-rule.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';

// The rules that the user keeps, as the settings show and change them.

const MAX_TOOL_PATTERN = 128;
const fail = (error: string, message: string): IpcFailure => ({ ok: false, error, message });
const noManager = fail('no-permission-manager', 'permission manager not initialized');

export function registerRuleHandlers({ handle, permissionManager: manager }: PermissionsDomainContext): void {
  handle(PERMISSIONS.listScopedRules, {}, () => manager?.listScopedRules() ?? { rules: [], errors: [] });

  handle(PERMISSIONS.listRules, {}, () => ({
    rules: (manager?.rules ?? []).map(({ pattern, action }) => ({ pattern, action })),
  }));

  handle(PERMISSIONS.addRule, { intent: 'payload', auditIntent: true }, async (_sender, request) => {
    const { action } = request;
    if (!isAction(action)) {
      return fail('invalid-action', `invalid action: '${String(action)}' (allowed: allow, deny)`);
    }
    const read = readPattern(request.pattern, action);
    if (typeof read !== 'string') return read;
    if (!manager) return noManager;
    try {
      if (isRuleSpecifier(read)) await manager.addRulePersist({ pattern: read, action }, { kind: 'user' });
      else if (action === 'allow') await manager.addAlwaysAllowedPersist(read);
      else await manager.addAlwaysDeniedPersist(read);
    } catch (error) {
      return fail('add-failed', errorMessageOf(error));
    }
    return { ok: true, rule: { pattern: read, action } };
  });

  const remove = async (rule: unknown): Promise<{ ok: true } | IpcFailure> => {
    if (!manager) return noManager;
    const { pattern, action, source, scope, projectCwd, storedFile } = isRecord(rule) ? rule : {};
    const isRule = typeof pattern === 'string' && (isAction(action) || action === 'ask');
    if (!isRule || !isTextOrNone(source) || !isTextOrNone(projectCwd) || !isTextOrNone(storedFile)) {
      return fail('invalid-rule', 'This is no rule that could be removed');
    }
    const place =
      scope === 'project' && projectCwd !== undefined
        ? ({ kind: 'project', projectCwd, storedFile } as const)
        : ({ kind: 'user' } as const);
    try {
      await manager.removeRulePersist({ pattern, action, source }, place);
    } catch (error) {
      return fail('remove-failed', errorMessageOf(error));
    }
    return { ok: true };
  };
  const change = { intent: 'payload', auditIntent: true } as const;
  handle(PERMISSIONS.removeScopedRule, change, (_sender, rule) => remove(rule));
  handle(PERMISSIONS.removeRule, change, (_sender, { pattern, action }) => remove({ pattern, action }));
}

const isAction = (value: unknown): value is 'allow' | 'deny' => value === 'allow' || value === 'deny';
const isTextOrNone = (value: unknown): value is string | undefined => value === undefined || typeof value === 'string';

/** A rule in its one spelling, or the name of a tool. */
function readPattern(value: unknown, action: 'allow' | 'deny'): string | IpcFailure {
  if (typeof value !== 'string') return fail('invalid-pattern', 'pattern must be a string');
  const pattern = normalizeRuleSpecifierInput(value);
  if (pattern === '') return fail('invalid-pattern', 'pattern must be non-empty');
  if (isRuleSpecifier(pattern)) {
    if (refusalOf(pattern, 'deny') !== undefined) return fail('invalid-pattern', 'Invalid command rule');
    const refusal = refusalOf(pattern, action);
    return refusal === undefined ? pattern : fail('invalid-rule', refusal);
  }
  if (pattern.length > MAX_TOOL_PATTERN) return fail('invalid-pattern', 'pattern must not exceed 128 characters');
  if (/\s/.test(pattern)) return fail('invalid-pattern', 'pattern must not contain whitespace');
  const command = parsePermissionRulesCommand(`add ${action} ${pattern}`);
  if ('error' in command) return fail('parse-error', command.error);
  if (command.sub !== 'add') return fail('parse-error', 'add rule command did not parse as add');
  return command.pattern;
}

function refusalOf(pattern: string, action: 'allow' | 'deny'): string | undefined {
  try {
    newStoredRule({ pattern, action });
    return undefined;
  } catch (error) {
    return errorMessageOf(error);
  }
}
