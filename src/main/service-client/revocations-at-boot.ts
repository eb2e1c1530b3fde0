/*
 * Collects the installed packages from three lists, has them evaluated against the stored
 * marketplace snapshots and puts the resulting rules into the registry. A list or snapshot that
 * cannot be read is logged and left out, so the others still count. The audit entry comes last and
 * cannot undo the load.
 */
import { join } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { createLogger } from '../logging/logger.ts';

// Packages that were called back must not start again. The rules of the last synchronisation are known without any
// network, and hold before the first plugin loads.
const log = createLogger('revocations');

export interface InstalledPackageRef {
  kind: string;
  name: string;
  version: string;
  sourceId?: string;
}

/** What the marketplace knows of its packages and their sources. */
export interface RevocationSources<Rule = unknown> {
  readInstalledPluginRefs(pluginRegistryPath: string): Promise<readonly InstalledPackageRef[]>;
  readInstalledContentRefs(ledgerPath: string): Promise<readonly InstalledPackageRef[]>;
  readInstalledMcpRefs(installsPath: string): Promise<readonly InstalledPackageRef[]>;
  evaluateInstalledRevocations(
    installed: readonly InstalledPackageRef[],
    snapshots: { marketplacesFolder: string; appVersion: string },
  ): Promise<{ rules: readonly Rule[]; unreadable: readonly { sourceId: string; message: string }[] }>;
  /**
   * Takes the whole set of rules at once, not additions to the earlier ones.
   */
  readonly registry: { replace(rules: readonly Rule[]): void };
}

export interface RevocationBootNeeds {
  home: string;
  pluginRegistryPath: string;
  appVersion: string;
  bootAuditLogger: { log(row: object): void };
  sources: RevocationSources;
}

/**
 * The caller must await this before it loads plugins, since the rules are in force only after
 * several reads.
 */
export async function loadRevocationsAtBoot(needs: RevocationBootNeeds): Promise<void> {
  const { home, pluginRegistryPath, appVersion, bootAuditLogger, sources } = needs;
  const packages = join(home, 'packages');
  // Catches a rejected promise, so a reader must report failure by rejecting: a throw during the
  // call itself happens before this try.
  const read = async (kind: string, refs: Promise<readonly InstalledPackageRef[]>) => {
    try {
      return await refs;
    } catch (error) {
      log.error(
        { err: error },
        `revocations: the installed ${kind} could not be read; their revocations wait for the next marketplace sync`,
      );
      // An empty list lets the other kinds be evaluated as usual.
      return [];
    }
  };
  const installed = [
    ...(await read('plugins', sources.readInstalledPluginRefs(pluginRegistryPath))),
    ...(await read('content', sources.readInstalledContentRefs(join(packages, 'ledger.json')))),
    ...(await read('mcp', sources.readInstalledMcpRefs(join(packages, 'mcp-installs.json')))),
  ];
  // A rejection here is not caught: it reaches the caller, and the registry keeps what it had.
  const { rules, unreadable } = await sources.evaluateInstalledRevocations(installed, {
    marketplacesFolder: join(home, 'marketplaces'),
    appVersion,
  });
  for (const { sourceId, message } of unreadable) {
    log.error(
      { sourceId },
      'revocations: a source snapshot could not be read; its revocations wait for the next sync: %s',
      message,
    );
  }
  // Done before the audit entry, so a failing audit log cannot keep the rules from taking effect.
  sources.registry.replace(rules);
  try {
    bootAuditLogger.log({
      timestamp: new Date().toISOString(),
      sessionId: 'boot',
      type: 'info',
      input: `revocations_loaded rules=${rules.length} unreadable=${unreadable.length}`,
    });
  } catch (error) {
    log.warn('the load of the revocations was not written down: %s', errorMessageOf(error));
  }
}
