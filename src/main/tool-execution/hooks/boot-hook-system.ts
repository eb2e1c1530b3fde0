/*
 * Brings up the script hooks of the user and reports what was set aside. The steps run in a fixed
 * order inside one `try`: scan the matchers, set the guards, load the trust state, admit it to the
 * manager, tell the user, write the audit. An error at any of them is logged and told, and the
 * same manager is returned without `trust`. Whatever was set before the error stays in force, so
 * an audit that fails at the end leaves admitted hooks at work.
 */
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { t } from '../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import type { NotificationService } from '../../notifications/notification-service.ts';
import type { AuditLogger } from '../../permissions/audit/audit-logger.ts';
import type { HookCommandAuthorizer } from './hook-chain.ts';
import {
  type HookFolderOptions,
  type HookPromptDispatcher,
  type HookTrustState,
  loadHookTrustState,
} from './hook-trust.ts';
import { HOOKS_CONFIG_NAME } from './hooks-config-file.ts';
import { scanHookMatcherGuards } from './matcher-guards.ts';
import { RunningHookTrust } from './running-hook-trust.ts';
import { ScriptHookManager, unwiredAuthorizer } from './script-hook-manager.ts';

const log = createLogger('script-hooks');

/**
 * Cuts a notice for display: 200 characters give pieces of 80, 80 and 40, titled 1, 2 and 3 of 3.
 * `[^]` also takes line breaks, and the `u` flag keeps a character made of two code units whole.
 */
const NOTICE_PIECE = /[^]{1,80}/gu;

/**
 * All of these may be missing: `unwiredAuthorizer` then steps in for the authorizer, notices go
 * nowhere, and no quarantine is recorded.
 */
export interface HookSystemOptions extends HookFolderOptions {
  readonly promptDispatcher?: HookPromptDispatcher | undefined;
  readonly authorizeCommand?: HookCommandAuthorizer | undefined;
  readonly notificationService?: Pick<NotificationService, 'fire'> | undefined;
  readonly auditLogger?: HookAuditLog | undefined;
}

export interface HookSystem {
  readonly manager: ScriptHookManager;
  readonly hookTrust: RunningHookTrust;
  /** Absent when the hooks of the user could not be read. */
  readonly trust?: HookTrustState;
}

/** Hooks that cannot be read or recorded keep nobody from working, but the user is told that nothing guards them. */
export async function bootHookSystem(options: HookSystemOptions = {}): Promise<HookSystem> {
  const { authorizeCommand = unwiredAuthorizer, notificationService, auditLogger } = options;
  const tell = (title: string, body: string) =>
    notificationService?.fire({ kind: 'system', title, body, sticky: true });
  // Lives as long as this manager, so a changed file is told of once per start, however often the
  // manager reports it.
  const told = new Set<string>();
  const manager = new ScriptHookManager({
    onChangedFile(path) {
      if (told.has(path)) return;
      told.add(path);
      tell(
        t('be_scriptHookRunner.changedTitle'),
        t('be_scriptHookRunner.changedSinceAccepted', { name: basename(path) }),
      );
    },
  });
  manager.setCommandAuthorizer(authorizeCommand);
  const hookTrust = new RunningHookTrust(manager, options);
  try {
    const { notices, guards } = scanHookMatcherGuards(options); // first: what is set aside now is told of where it was
    // Set before the trust state is loaded, so the guards hold even when loading fails.
    manager.setMatcherGuards(guards);
    const trust = await loadHookTrustState(options);
    hookTrust.admit(trust);
    for (const notice of notices) {
      log.warn('%s', notice);
      // An empty notice matches nothing and gives null; it is logged but not shown.
      const pieces = notice.match(NOTICE_PIECE) ?? [];
      const count = pieces.length;
      for (const [at, piece] of pieces.entries()) {
        tell(t('be_scriptHookRunner.configurationTitle', { index: at + 1, count }), piece);
      }
    }
    for (const { path } of trust.disabledHooks) {
      const name = basename(path);
      tell(t('be_scriptHookRunner.quarantinedTitle'), t('be_scriptHookRunner.quarantined', { name }));
    }
    // The configuration file counts among the trusted hooks but is no script; its entries are
    // counted separately.
    const scripts = trust.trustedHooks.filter(({ fileName }) => fileName !== HOOKS_CONFIG_NAME).length;
    const entries = trust.trustedConfigEntries.length;
    const ready = 'boot: hook system ready (sh=%d, config-entries=%d, disabled=%d)';
    log.info(ready, scripts, entries, trust.disabledHooks.length);
    await auditHookQuarantine(trust, auditLogger);
    return { manager, hookTrust, trust };
  } catch (error) {
    const reason = errorMessageOf(error);
    log.error('boot: the hook system is incomplete: %s', reason);
    tell(t('be_scriptHookRunner.incompleteTitle'), t('be_scriptHookRunner.incomplete', { reason }));
    return { manager, hookTrust };
  }
}

export type HookAuditLog = Pick<AuditLogger, 'log' | 'isPermissionAuditChainReady' | 'appendPermissionAuditEntry'>;

export async function auditHookQuarantine(
  { diff, disabledHooks }: HookTrustState,
  auditLogger?: HookAuditLog,
): Promise<void> {
  // The diff can name hooks that were not disabled. If it lists `a.sh` and `b.sh` and only `a.sh`
  // is disabled, only `a.sh` is recorded.
  const names = new Set(disabledHooks.map(({ fileName }) => fileName));
  for (const { hook, state, previousSha256 } of diff) {
    if (!auditLogger || !names.has(hook.fileName)) continue;
    const { fileName, hookType, sha256 } = hook;
    // Shared by both records of a hook, so that they can be matched.
    const timestamp = new Date().toISOString();
    auditLogger.log({
      timestamp,
      sessionId: 'boot',
      type: 'warn',
      input: JSON.stringify({ kind: 'hook.quarantined', fileName, hookType, sha256, state, previousSha256 }),
      output: 'Hook quarantined during boot trust workflow',
      toolCalls: [{ name: 'hook_trust_boot', isError: false, trust: 'high' }],
    });
    // By now the plain row is written, so a hook skipped here still leaves a trace. The question
    // is put again for each hook, so a chain that gets ready meanwhile is used for the rest.
    if (!auditLogger.isPermissionAuditChainReady()) continue;
    // Awaited one by one, which keeps the entries in the order of the diff. A new `pre-a.sh` gets
    // the reason `hook.quarantined:pre-a.sh:new`. A rejection ends the loop and reaches the
    // caller.
    await auditLogger.appendPermissionAuditEntry({
      decision: 'deny',
      auditId: randomUUID(),
      ts: timestamp,
      trustOrigin: 'unknown',
      tool: 'hook_trust_boot',
      source: 'builtin',
      category: 'meta',
      denyReasons: [{ reason: `hook.quarantined:${fileName}:${state}`, source: 'hook-trust-workflow' }],
    });
  }
}
