/*
 * Runs the grants parser against a real temporary folder laid out like a git repository, because
 * upgrading version 1 grants looks up project roots on disk. The first test follows grants through
 * that upgrade and checks both the kept and the dropped list. A table then spoils a valid grant or
 * the version, one change a row, and expects the whole parse to throw.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { parseProjectGrantsFile } from './grants-file.ts';

const project = realpathSync(mkdtempSync(join(tmpdir(), 'qor-grants-')));
after(() => rmSync(project, { recursive: true }));
for (const name of ['src', '.git/objects', '.git/refs']) mkdirSync(join(project, name), { recursive: true });
writeFileSync(join(project, '.git', 'HEAD'), 'ref: refs/heads/main\n');

/**
 * Valid in both versions as it stands. It names no network, so the first test also shows that a
 * missing one is read as public.
 */
const always = { scope: 'always', origin: 'shell', host: 'a.test', port: 443, grantedAt: '2026-01-01T00:00:00Z' };
/**
 * The path serves only to label errors; the text is handed over directly and no such file is read.
 */
const parse = (version: number, ...grants: object[]) =>
  parseProjectGrantsFile('/grants.json', JSON.stringify({ version, grants }));

test('older grants for a whole project stay; those for a part of one are asked again', () => {
  const of = (workspaceRoot: string) => ({ ...always, scope: 'workspace', workspaceRoot });
  const { grants, droppedLegacy } = parse(1, always, of(project), of(join(project, 'src')));
  assert.deepEqual(
    grants.map(({ scope, projectRoot, network }) => [scope, projectRoot, network]),
    [
      ['always', undefined, 'public'],
      ['project', project, 'public'],
    ],
  );
  // The dropped entry carries both paths: the folder once granted and the project found around it.
  assert.deepEqual(droppedLegacy, [
    { host: 'a.test', port: 443, workspaceRoot: join(project, 'src'), projectRoot: project },
  ]);
});

for (const [version, change, problem] of [
  [1, { projectRoot: '/a' }, /grants\[0\] has v2 field projectRoot in a v1 file/],
  [1, { scope: 'project' }, /has v2 scope project/],
  [2, { scope: 'workspace' }, /neither project nor always/],
  [2, { scope: 'project', projectRoot: '/a/../b' }, /normalised projectRoot/],
  [2, { scope: 'project', origin: 'terminal', projectRoot: '/a' }, /not made by a shell call/],
  [2, { host: 'A.test' }, /not canonical/],
  [2, { port: 0 }, /invalid port/],
  [2, { network: 'all' }, /network class/],
  [2, { grantedAt: 'soon' }, /grantedAt/],
  [2, { more: 1 }, /unknown field more/],
  [3, {}, /unsupported version 3/],
] as const) {
  test(`no grant counts when one is wrong: ${problem.source}`, () => {
    assert.throws(() => parse(version, { ...always, ...change }), { name: 'GrantsFileError', message: problem });
  });
}
