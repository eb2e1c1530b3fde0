/*
 * Exercises the registry through its public methods, together with the record helpers and the
 * trimming of catalogue descriptions. Small factories make valid tools of each source, so a test
 * spells out only the fields it is about. Generation strings are compared exactly in places, which
 * pins down how many changes a call counts as.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { z } from 'zod';
import type { ToolCategory, ToolExecutionContext, ToolRecord } from '../contracts.ts';
import { assertToolGovernanceShape, createDynamicTool, type ToolDeclaration, ZodTool } from './tool-record.ts';
import { ToolRegistry } from './tool-registry.ts';
import { trimCatalogDescription } from '../tool-scope.ts';

/**
 * Fields given by a test come last and win over these defaults. With no version given, the tool
 * gets 1.0.0, which the version test relies on.
 */
const tool = (fields: Partial<ToolDeclaration> & { name: string }): ToolRecord =>
  createDynamicTool({
    description: `Does ${fields.name}.`,
    source: 'builtin',
    category: 'read',
    jsonSchema: { type: 'object' },
    execute: async () => ({ output: '', isError: false }),
    ...fields,
  });
const ofPlugin = (name: string, pluginId = 'maps') => tool({ name, source: 'plugin', pluginId });
const ofServer = (name: string, mcpServerId = 'files') => tool({ name, source: 'mcp', mcpServerId });
const names = (tools: readonly { name: string }[]) => tools.map(({ name }) => name);

test('the highest version of a tool answers to its name, and nobody takes the name of another', () => {
  const registry = new ToolRegistry();
  registry.register(tool({ name: 'look', version: '1.1.0' }));
  // The lower version is registered second, so the name must go to the highest version and not to
  // the latest arrival.
  registry.register(tool({ name: 'look' }));
  assert.equal(registry.findByName('look')?.version, '1.1.0');
  assert.deepEqual(
    registry.listVersions('look').map(({ version }) => version),
    ['1.0.0', '1.1.0'],
  );
  assert.throws(() => registry.register(tool({ name: 'look' })), /^Error: Tool already registered: look@1\.0\.0$/);
  assert.throws(
    () => registry.register(ofPlugin('look')),
    /Tool name collision: 'look' already owned by builtin; cannot register plugin:maps/,
  );
  // Four registrations were tried and two were refused, so the counter stands at 2.
  assert.equal(registry.getGeneration(), '2');
});

test('a refused replacement of plugin tools leaves the old ones', () => {
  const registry = new ToolRegistry();
  registry.registerBatch([ofPlugin('pan'), ofServer('read')]);
  // `zoom` alone would fit, but `read` belongs to a server. The whole replacement has to fail, not
  // just the second tool.
  assert.throws(() => registry.replacePluginTools(['maps'], [ofPlugin('zoom'), ofPlugin('read')]), /collision/);
  assert.throws(() => registry.replacePluginTools(['maps'], [ofPlugin('turn', 'other')]), /outside target set/);
  // With no targets and no tools nothing happens, and the generation stays at 2.
  registry.replacePluginTools([], []);
  assert.deepEqual([names(registry.listAll()), registry.getGeneration()], [['pan', 'read'], '2']);
  registry.replacePluginTools(['maps'], [ofPlugin('zoom')]);
  assert.deepEqual(names(registry.listAll()), ['read', 'zoom']);
});

// Both endings share one body, since they must free the same names and owners and differ only in
// the tools that remain.
for (const end of ['publish', 'cancel'] as const) {
  test(`a swap that is under way holds its names and owners until ${end}`, () => {
    const registry = new ToolRegistry();
    registry.registerBatch([ofPlugin('pan'), ofServer('read', 'map-server'), tool({ name: 'look' })]);
    // Replaces the tools of plugin `maps` and removes those of its server `map-server`. `later` is
    // only held and gets no tool.
    const swap = registry.reservePluginReplacement('maps', [ofPlugin('zoom')], ['map-server'], ['later']);
    assert.deepEqual(names(registry.listAll()), ['pan', 'read', 'look']);
    // One name is new, one merely held and one about to go; all three are closed to others while
    // the swap is open.
    for (const name of ['zoom', 'later', 'pan']) {
      assert.throws(() => registry.register(tool({ name })), /reserved by an MCP generation transition/);
    }
    assert.throws(() => registry.unregisterByPlugin('maps'), /reserved by a generation transition: maps/);
    assert.throws(() => registry.reserveMcpReplacement(['map-server'], []), /already reserved: map-server/);

    swap[end]();
    const generation = registry.getGeneration();
    // A swap that has ended ignores further calls, so neither the tools nor the generation may
    // change here.
    swap.publish();
    swap.cancel();
    assert.equal(registry.getGeneration(), generation);
    assert.deepEqual(names(registry.listAll()), end === 'publish' ? ['look', 'zoom'] : ['pan', 'read', 'look']);
    // Succeeds only if both the name `later` and the owner `maps` have been released.
    registry.register(ofPlugin('later'));
  });
}

test('a turn is offered what its scope holds; the rest waits in the catalogue until it is named', () => {
  const registry = new ToolRegistry();
  registry.registerBatch([
    tool({ name: 'look' }),
    tool({ name: 'fetch', arbitraryEgress: true }),
    tool({ name: 'servers', requiresMcpScope: true }),
    tool({ name: 'panel_only', modelVisible: false }),
    ofPlugin('pan'),
    ofPlugin('sing', 'choir'),
    ofServer('read'),
    ofServer('mcp_secret'),
  ]);
  registry.setDenyRules([{ pattern: 'mcp*' }]);
  const scope = { includeBuiltins: true, includeMcp: true, includeEgress: true, activePluginIds: ['maps'] };
  // Each row gives changes to the scope, the tools offered with their schema, and those merely
  // listed. In the second row `read` is named and moves from the list to the offer; in the third,
  // without deferral, nothing waits.
  for (const [changes, offered, listed] of [
    [{}, ['look', 'fetch', 'servers'], ['pan', 'read']],
    [{ activeToolNames: ['read'] }, ['look', 'fetch', 'servers', 'read'], ['pan']],
    [{ deferral: false }, ['look', 'fetch', 'servers', 'pan', 'read'], []],
    [{ includeMcp: false, includeEgress: false }, ['look'], ['pan']],
  ] as const) {
    const asked = { ...scope, ...changes };
    assert.deepEqual(names(registry.getToolSchemasForScope(asked)), offered);
    assert.deepEqual(names(registry.getToolCatalogForScope(asked)), listed);
  }
  // Deny rules don't touch the lookup by name, but a scoped view leaves the denied tool out even
  // when asked for it.
  assert.equal(registry.findByName('mcp_secret')?.name, 'mcp_secret');
  assert.deepEqual(names(registry.createScopedView(['look', 'mcp_secret']).listAll()), ['look']);
});

test('a tool whose schema cannot be made is left out, and the others stay', () => {
  const registry = new ToolRegistry();
  const broken = {
    ...tool({ name: 'broken' }),
    toJsonSchema: () => {
      throw new Error('no schema');
    },
  };
  registry.registerBatch([broken, tool({ name: 'look' })]);
  assert.deepEqual(names(registry.getToolSchemas()), ['look']);
});

test('the generation of a view follows its parent', () => {
  const registry = new ToolRegistry();
  registry.registerBatch([tool({ name: 'a' }), tool({ name: 'b' })]);
  const view = registry.createScopedView(['a']);
  // The parent has seen two registrations and the view one. The new deny rules then raise only the
  // parent's part, even though the list is empty.
  assert.equal(view.getGeneration(), '2:1');
  registry.setDenyRules([]);
  assert.equal(view.getGeneration(), '3:1');
});

for (const [fields, message] of [
  [{ source: 'plugin', category: 'meta' }, /host-only meta category/],
  [{ source: 'mcp', decisionOverride: 'ask' }, /cannot declare decisionOverride/],
  [{ source: 'mcp', categoryForInput: (): ToolCategory => 'read' }, /cannot declare categoryForInput/],
  [{ category: 'meta' }, /requires a supported decisionOverride/],
  [{ category: 'read', decisionOverride: 'ask' }, /Non-meta builtin tool/],
] as const) {
  test(`a declaration is refused: ${message.source}`, () => {
    // The base declaration is valid, so the changed fields alone cause the refusal.
    assert.throws(
      () => assertToolGovernanceShape({ name: 'x', source: 'builtin', category: 'read', ...fields }),
      message,
    );
  });
}

test('a description is cut to what a catalogue has room for', () => {
  // Runs of white space become one space, and the text ends after its first sentence.
  assert.equal(trimCatalogDescription('Reads  a\nfile. Then rests.'), 'Reads a file.');
  // 97 characters and three dots make 100.
  assert.equal(trimCatalogDescription('x'.repeat(150)), `${'x'.repeat(97)}...`);
});

test('a built-in tool refuses what its schema does not allow, and offers the schema as the model may fill it', async () => {
  // May name `greeting` before its declaration: the field is filled only at `new Greet()`, when
  // the constant exists.
  class Greet extends ZodTool<typeof greeting> {
    readonly name = 'greet';
    readonly description = 'Greets.';
    readonly category = 'read';
    readonly inputSchema = greeting;
    protected async executeTyped({ name, times }: z.infer<typeof greeting>) {
      return { output: `hi ${name} `.repeat(times).trim(), isError: false };
    }
  }
  const greeting = z.strictObject({ name: z.string(), times: z.number().default(2) });
  const greet = new Greet();
  const context = { metadata: {} } as ToolExecutionContext;
  // `times` is left out, so the schema's default of 2 repeats the greeting.
  assert.equal((await greet.execute({ name: 'Jo' }, context)).output, 'hi Jo hi Jo');
  await assert.rejects(greet.execute({ name: 1 }, context), z.ZodError);
  // `times` has a default and so is not required of the model.
  assert.deepEqual(greet.toJsonSchema()['required'], ['name']);
});
