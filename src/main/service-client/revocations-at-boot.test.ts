/*
 * Loads revocations from stubs in which one package list and one source snapshot fail, and checks
 * that the remaining rules are still put in force.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { loadRevocationsAtBoot, type RevocationSources } from './revocations-at-boot.ts';

test('what can be read of packages and sources is in force, whatever else cannot', async () => {
  const rows: { input?: string }[] = [];
  let inForce: readonly unknown[] = [];
  const packageOf = (kind: string) => [{ kind, name: 'mail', version: '1.0.0' }];
  const sources: RevocationSources = {
    readInstalledPluginRefs: async () => packageOf('plugin'),
    readInstalledContentRefs: async () => {
      throw new Error('damaged');
    },
    readInstalledMcpRefs: async () => packageOf('mcp'),
    // Makes one rule per package it receives, so the rules in force show which lists got through.
    evaluateInstalledRevocations: async (installed) => ({
      rules: installed.map(({ kind }) => `no ${kind}`),
      unreadable: [{ sourceId: 'official', message: 'damaged' }],
    }),
    registry: { replace: (rules) => (inForce = rules) },
  };
  const bootAuditLogger = { log: (row: object) => void rows.push(row) };
  await loadRevocationsAtBoot({ home: '/h', pluginRegistryPath: '/r', appVersion: '1.0.0', bootAuditLogger, sources });
  assert.deepEqual(inForce, ['no plugin', 'no mcp']);
  // The one unreadable item is the source snapshot; the failed content list is logged but not
  // counted here.
  assert.deepEqual(
    rows.map(({ input }) => input),
    ['revocations_loaded rules=2 unreadable=1'],
  );
});
