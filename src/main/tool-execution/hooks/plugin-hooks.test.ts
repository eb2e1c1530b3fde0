/*
 * Drives plugin hooks through the manager: first how a generation is published, replaced and
 * removed, then how a call fares when its plugin is updated while the lease is being asked for.
 * The contributions differ only in activation id and command.
 */
import assert from 'node:assert/strict';
import { tmpdir } from 'node:os';
import { test } from 'node:test';
import type { PluginHookContribution } from './plugin-hooks.ts';
import { ScriptHookManager } from './script-hook-manager.ts';

/**
 * The default command 'false' ends with status 1, which is a denial, so an allow in the last test
 * must come from the 'true' of the new generation.
 */
const contribution = (activationId: string, command = ['false']): PluginHookContribution => ({
  owner: { pluginId: 'tools.a', pluginVersion: '1', activationId, generationId: 'g', localId: 'h', fingerprint: 'f' },
  entries: [{ id: 'PreToolUse#0.0', event: 'pre', command, timeoutMs: 9000, source: 'config' }],
  confinement: { kind: 'bundled', pluginId: 'tools.a', dataDir: tmpdir(), generationRoot: tmpdir() },
  approvalDigest: 'd',
});
const approved = { isApproved: () => true };
const call = {
  toolName: 'Read',
  source: 'builtin',
  category: 'read',
  input: {},
  sessionId: 's',
  trustOrigin: 'unknown',
} as const;

test('the hooks of a plugin are published once, only when approved, and go with their generation', () => {
  const manager = new ScriptHookManager();
  const prepared = manager.preparePluginGeneration([contribution('one')], approved);
  assert.equal(manager.size, 0);
  prepared.publish();
  prepared.publish();
  // The second publish has no effect: the generation is '1', not '2'.
  assert.deepEqual([manager.size, manager.getGeneration()], [1, '1']);
  assert.equal(manager.hooksOfType('pre')[0]?.id, 'plugin:tools.a:h:PreToolUse#0.0');
  // What is not approved is not added, yet it still displaces what the same activation had
  // published before.
  manager.publishPluginGeneration([contribution('one')], { isApproved: () => false });
  assert.equal(manager.size, 0);
  manager.removePluginGeneration('tools.a', 'one');
  // Publishing, the empty publishing and the removal each count, even though the removal finds
  // nothing left.
  assert.equal(manager.getGeneration(), '3');
  assert.throws(() => manager.preparePluginGeneration([], approved), /generation identity is required/);
});

test('a plugin that is updated under a call costs a second look, not the call', async () => {
  const manager = new ScriptHookManager();
  manager.setCommandAuthorizer(async () => ({ decision: 'allow', reason: '' }));
  manager.publishPluginGeneration([contribution('old')], approved);
  assert.match((await manager.runPreToolUse(call)).reason, /cannot run without generation leasing/);
  const events: string[] = [];
  manager.registerGenerationLeaseSource('tools.', async (_pluginId, activationId) => {
    events.push(activationId);
    // The swap takes place inside the lease request, after the hooks for the call were chosen, so
    // the manager has to choose again.
    if (activationId === 'old') {
      manager.removePlugin('tools.a');
      manager.publishPluginGeneration([contribution('new', ['true'])], approved);
      throw new Error('is not active');
    }
    return { run: (work) => work(), release: () => void events.push('released') };
  });
  assert.equal((await manager.runPreToolUse(call)).decision, 'allow');
  // One release for two requests: the lease that failed left nothing to give back.
  assert.deepEqual(events, ['old', 'new', 'released']);
});
