/*
 * Runs one rotation at a fixed instant over a folder with a file for each case, then checks which
 * files were packed, with what content and mode, and which stayed or went.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { gunzipSync } from 'node:zlib';
import { rotateAuditFiles } from './rotation.ts';

const folder = mkdtempSync(join(tmpdir(), 'qor-audit-rotation-'));
after(() => rmSync(folder, { recursive: true }));

/**
 * 10 May 2026, 10:11:12.013 UTC, the digits that mark the new archives below.
 */
const NOW = Date.UTC(2026, 4, 10, 10, 11, 12, 13);

test('large and old files are packed whole, and what was packed long ago is deleted', async () => {
  const large = 'x'.repeat(100);
  const files = {
    '2026-05-10.jsonl': large,
    '2026-05-10.sandbox-gate.jsonl': 'small',
    '2026-05-10.permission-audit.jsonl': large,
    '2026-05-03.permission-audit.jsonl': 'old',
    '2026-05-04.jsonl': 'young',
    '2026-05-01.jsonl': '',
    '2026-04-01.jsonl.20260410.gz': 'too old',
    '2026-04-01.jsonl.20260411000000000.gz': 'kept',
    '.2026-05-02.jsonl.20260509.gz.tmp': 'half of an archive',
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
  // At 100 bytes a file already counts as large, yet today's permission audit stays. The file of 3
  // May is packed at seven days, that of 4 May is not, and the empty one stays despite its age.
  // Thirty days back from now falls within 10 April, so that day's archive goes and the next day's
  // is kept.
  await rotateAuditFiles(folder, NOW, { maxBytes: 100, retentionDays: 30 });

  const names = readdirSync(folder).filter((name) => name !== '.audit-snapshot');
  const packed = names.filter((name) => name.includes('.20260510101112013.'));
  const contents = packed.map((name) => gunzipSync(readFileSync(join(folder, name))).toString());
  assert.deepEqual(contents, ['old', large]);
  assert.ok(packed.every((name) => (statSync(join(folder, name)).mode & 0o777) === 0o600));
  assert.deepEqual(
    names.filter((name) => !packed.includes(name)),
    [
      '2026-04-01.jsonl.20260411000000000.gz',
      '2026-05-01.jsonl',
      '2026-05-04.jsonl',
      '2026-05-10.permission-audit.jsonl',
      '2026-05-10.sandbox-gate.jsonl',
    ],
  );
});
