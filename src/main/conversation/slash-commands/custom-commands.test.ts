/*
 * Checks listing and expansion of custom commands against real temporary folders, one for the user
 * and one for a project, filled with files that must be accepted or passed over.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { attachLogTarget } from '../../logging/logger.ts';
import { expandCustomCommand, listCustomCommands } from './custom-commands.ts';

attachLogTarget({ write: () => {} });

test('the commands of the user come before those of a project, and neither replaces one of the host', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'qor-custom-'));
  t.after(() => rmSync(root, { recursive: true }));
  const folders = { home: join(root, 'home'), projectRoot: join(root, 'project') };
  const own = join(folders.home, 'commands');
  const shared = join(folders.projectRoot, '.qor', 'commands');
  for (const folder of [own, shared]) mkdirSync(folder, { recursive: true });
  writeFileSync(join(root, 'secret'), 'hush');
  // Both folders have a review, model is a host command, broken has an unclosed list in its front
  // matter, long exceeds the limit of 65,536 bytes and notes has the wrong extension.
  for (const [folder, file, text] of [
    [own, 'review.md', '---\nargumentHint: FILE\n---\nMine: {args}'],
    [shared, 'review.md', 'Theirs'],
    [shared, 'plan.md', '---\ndescription: |\n  Two\n  lines\n---\nPlan it.'],
    [shared, 'model.md', 'Not this one'],
    [shared, 'broken.md', '---\na: [\n---\nNo'],
    [shared, 'long.md', 'x'.repeat(70_000)],
    [shared, 'notes.txt', 'No command'],
  ] as const) {
    writeFileSync(join(folder, file), text);
  }
  // The name is valid, but the link leads out of the project.
  symlinkSync(join(root, 'secret'), join(shared, 'link.md'));

  // Strict equality also shows that absent fields are left out and that the body is not exposed.
  assert.deepEqual(await listCustomCommands(folders), [
    { name: 'plan', description: 'Two lines', scope: 'project' },
    { name: 'review', argumentHint: 'FILE', scope: 'user' },
  ]);
  // As a plain replacement string, $& would insert the matched mark, so it has to come through
  // unchanged. A body without a mark gets the arguments after a blank line.
  for (const [typed, prompt] of [
    ['/review a $& b', 'Mine: a $& b'],
    ['/plan the roof', 'Plan it.\n\nthe roof'],
    ['/plan', 'Plan it.'],
    ['/model', undefined],
    ['/link', undefined],
    ['plan', undefined],
  ] as const) {
    assert.equal(await expandCustomCommand(typed, folders), prompt);
  }
});
