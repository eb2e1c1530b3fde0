/*
 * Checks in one run, against a real folder, that the queue drops from its front and that a file
 * which reached its limit is renamed.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { AuditService } from './audit-service.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-audit-service-'));
after(() => rmSync(root, { recursive: true }));

test('a full queue forgets its oldest events, and a full file makes room for the next', async () => {
  const baseDir = join(root, 'audit');
  // Each row takes 8 bytes with its newline. Events 2 and 3 make 16, which reaches 14 and moves
  // the file away; event 4 alone stays below and keeps the plain name.
  const service = new AuditService({ baseDir, queueMaxSize: 2, maxFileSize: 14 });
  for (const n of [1, 2, 3]) service.log({ n });
  await service.start();
  await service.stop();
  service.log({ n: 4 });
  await service.stop();
  const names = readdirSync(baseDir);
  assert.equal(names.length, 2);
  assert.match(names[0]!, /^audit-\d{4}-\d\d-\d\dT[\d-]+Z\.ndjson$/);
  assert.deepEqual(
    names.map((name) => readFileSync(join(baseDir, name), 'utf8')),
    ['{"n":2}\n{"n":3}\n', '{"n":4}\n'],
  );
});
