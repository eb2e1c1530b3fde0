import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Download, DownloadProgress, PageContents } from '../../../desktop/types.ts';
import { browserUserAgent } from './browser-user-agent.ts';
import { BrowserDownloadGate } from './download-gate.ts';

test('a page asks once at a time where to save, and a site not again and again', () => {
  let now = 0;
  const warnings: string[] = [];
  const gate = new BrowserDownloadGate({
    now: () => now,
    log: { warn: (...call: unknown[]) => void warnings.push(String(call[1])) },
  });
  const page = { id: 1, url: () => 'https://a.example/files' } as PageContents;
  let cancelled = 0;
  const start = () => {
    const listeners: ((progress: DownloadProgress) => void)[] = [];
    const on = (_event: 'progress', listener: (progress: DownloadProgress) => void) => listeners.push(listener);
    const download = { url: 'https://a.example/f?key=secret', cancel: () => cancelled++, on } as unknown as Download;
    const admitted = gate.admits(download, page);
    return {
      admitted,
      finish: () => listeners.forEach((tell) => tell({ state: 'completed', receivedBytes: 1, totalBytes: 1 })),
    };
  };
  const first = start();
  assert.deepEqual([first.admitted, start().admitted, cancelled], [true, false, 1]);
  first.finish();
  for (let at = 1; at < 10; at++) {
    assert.equal(start().admitted, true);
    gate.dialogClosed(page.id);
  }
  assert.equal(start().admitted, false);
  assert.deepEqual(warnings, [
    'side browser download cancelled: a Save dialog is already open',
    'side browser download cancelled: too many download prompts from this origin',
  ]);
  now = 60_001;
  assert.equal(start().admitted, true);
});

test('sites learn the kind of system and the age of the engine', () => {
  assert.match(
    browserUserAgent('156.0.7900.12', 'linux'),
    /^Mozilla\/5\.0 \(X11; Linux x86_64\) .* Chrome\/156\.0\.0\.0 Safari\/537\.36 Qor\/\d/,
  );
  assert.throws(() => browserUserAgent('beta'), /got "beta"\)$/);
});
