/*
 * Checks how the declared category, the input, the host's settings and an operation's rule combine
 * into the category that a call is judged by. Each row changes only the facts that its name speaks
 * of, and several names read on from the row before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { effectiveCategory } from './effective-category.ts';
import { tool } from '../executor.fixture.ts';

const plugin = { source: 'plugin', pluginId: 'maps' } as const;
const server = { source: 'mcp', mcpServerId: 'files' } as const;
const rule = { kind: 'read', appVisible: true, minimumRisk: 'network' } as const;

// In the last row the sandbox keeps the declared 'read' from becoming 'write', and the rule's
// minimum risk then lifts it to 'network'. In the fifth, the command both voids the read hint and
// makes the derived category 'shell'.
for (const [name, fields, input, facts, expected] of [
  ["the host's own word counts", { category: 'read' }, { command: 'rm' }, { hostClassifiesRisk: true }, 'read'],
  ['a plugin that says "read" may write', { ...plugin, category: 'read' }, {}, {}, 'write'],
  ['unless its files are walled off', { ...plugin, category: 'read' }, {}, { isSandboxContained: true }, 'read'],
  ['or its hint is believed', { ...plugin, category: 'read', mcpReadOnlyHint: true }, {}, {}, 'read'],
  [
    'which it is not for a command',
    { ...plugin, category: 'read', mcpReadOnlyHint: true },
    { command: 'rm x' },
    {},
    'shell',
  ],
  ["a server's word counts", { ...server, category: 'read' }, { url: 'https://a.b' }, {}, 'read'],
  [
    'until the host looks itself',
    { ...server, category: 'read' },
    { url: 'https://a.b' },
    { hostClassifiesRisk: true },
    'network',
  ],
  [
    'an operation is at least what its rule says',
    { ...plugin, category: 'read' },
    {},
    { operation: rule, isSandboxContained: true },
    'network',
  ],
] as const) {
  test(name, () => {
    const asked = tool({ name: 'x', ...fields });
    const { category } = effectiveCategory({
      tool: asked,
      declared: asked.category,
      input,
      hostClassifiesRisk: false,
      isSandboxContained: false,
      ...facts,
    });
    assert.equal(category, expected);
  });
}
