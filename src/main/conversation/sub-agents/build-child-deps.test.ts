/*
 * Table tests for two decisions about a child: which tools it gets from a host's registry under a
 * given scope, and which model its profile's wish resolves to. Log lines are collected in one
 * array, so that a model case can demand a warning or silence. The last test holds the complexity
 * map against the model catalogue on disk.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { attachLogTarget } from '../../logging/logger.ts';
import { MODEL_COMPLEXITY_MAP, resolveChildModel } from './child-model.ts';
import { buildChildTools } from './child-tools.ts';
import type { ToolScope } from './contracts.ts';
import { registryOf, toolRecord } from './sub-agents.fixture.ts';

const lines: string[] = [];
attachLogTarget({ write: (line) => void lines.push(line) });

/**
 * A hidden tool, a plugin's tool, a spawning tool and two ordinary ones, so that the rows below
 * meet different rules.
 */
const host = registryOf([
  ...['look', 'agent_spawn', 'read_tool_result_chunk'].map((name) => toolRecord(name)),
  toolRecord('agent_send', { modelVisible: false }),
  toolRecord('map', { source: 'plugin', pluginId: 'maps' }),
]);
const exactly = (...names: string[]): ToolScope => ({ kind: 'exactly', names });

// The columns are name, scope, whether sending is added, granted tools and active plugins.
// Inheriting everything still leaves out `agent_spawn` and the hidden `agent_send`. Naming 'map'
// brings `read_tool_result_chunk` along and activates 'maps', while the unknown 'agent_list' is
// dropped.
for (const [name, scope, withSend, granted, plugins] of [
  ['all of its parent', { kind: 'parent-all' }, false, ['look', 'read_tool_result_chunk', 'map'], []],
  ['none', { kind: 'deny-all' }, false, [], []],
  ['only what no child may have', exactly('agent_spawn'), false, [], []],
  ['a plugin', exactly('map', 'agent_list'), false, ['map', 'read_tool_result_chunk'], ['maps']],
  ['its voice alone', { kind: 'deny-all' }, true, ['agent_send'], []],
  ['its voice by name', exactly('agent_send'), false, ['agent_send'], []],
] as const satisfies readonly (readonly [string, ToolScope, boolean, string[], string[]])[]) {
  test(`a child that is given ${name} gets just that`, () => {
    const { registry, grantedScope, forcedActivePluginIds } = buildChildTools(host, scope, withSend);
    // An empty grant is told as `deny-all`, not as `exactly` with no names.
    assert.deepEqual(grantedScope, granted.length > 0 ? exactly(...granted) : { kind: 'deny-all' });
    assert.deepEqual([...forcedActivePluginIds], plugins);
    // The host hides `agent_send` from the model; a child that holds it must be able to see it.
    if (registry.findByName('agent_send')) assert.equal(registry.findByName('agent_send')!.modelVisible, true);
  });
}

const codex = { kind: 'subscription', provider: 'codex' } as const;
// The columns are candidate, vendor, subscription, expected model and expected warning. A row
// without a pattern must log nothing: 'nobody' falls back in silence, while 'ollama' is a known
// vendor without tiers and warns.
for (const [candidate, vendor, subscription, expected, logged] of [
  [' ', 'claude', undefined, undefined, undefined],
  ['simple', 'claude', undefined, MODEL_COMPLEXITY_MAP['claude']!.simple, undefined],
  ['simple', 'ollama', undefined, undefined, /has no 'simple' tier/],
  ['simple', 'nobody', undefined, undefined, undefined],
  ['listed', 'ollama', undefined, 'listed', undefined],
  ['unknown', 'ollama', undefined, undefined, /'unknown' is not a selectable option/],
  ['any-model', '', codex, 'any-model', undefined],
  ['complex', '', codex, undefined, /no static complexity mapping/],
  ['a\u0007b', '', codex, undefined, /invalid Codex/],
  ['any-model', '', { kind: 'subscription', provider: 'kimi-code' }, undefined, undefined],
] as const) {
  test(`a profile's model ${JSON.stringify(candidate)} with ${subscription?.provider ?? vendor} is ${expected ?? "its parent's"}`, () => {
    // Emptied in place, because the log target keeps pushing to this same array.
    lines.length = 0;
    assert.equal(resolveChildModel(candidate, vendor, subscription, ['listed']), expected);
    if (logged) assert.match(lines.join(''), logged);
    else assert.deepEqual(lines, []);
  });
}

test('the models that stand for a degree of difficulty exist', () => {
  const { providers } = JSON.parse(readFileSync('resources/model-catalog.json', 'utf8')) as {
    providers: Record<string, { models: Record<string, unknown> }>;
  };
  // The models of all providers go into one set, so a name passes if any provider has it, not just
  // the vendor it is mapped for.
  const known = new Set(Object.values(providers).flatMap(({ models }) => Object.keys(models)));
  const named = Object.values(MODEL_COMPLEXITY_MAP).flatMap((tiers) => Object.values(tiers));
  assert.deepEqual(
    named.filter((model) => !known.has(model)),
    [],
  );
});
