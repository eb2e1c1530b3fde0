import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import { utcDayKey } from '../../../shared/day-key.ts';
import { readZip } from '../../files/zip-archive.fixture.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { logFileName } from '../../logging/log-files.ts';
import { AuditLogger } from '../../permissions/audit/audit-logger.ts';
import { DiagnosticsRedactor } from '../../permissions/dlp/redact-for-diagnostics.ts';
import { openSettings } from '../../settings/settings-service.fixture.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { buildDiagnosticsBundle } from './diagnostics-bundle.ts';
import { registerDiagnosticsIpc } from './register-diagnostics-ipc.ts';

const { diagnostics, logs } = CHANNELS;
const today = utcDayKey(Date.now());
const line = (level: string, msg: string) => JSON.stringify({ level, time: `${today}T00:00:00Z`, msg });

function openDomain(t: TestContext) {
  const home = temporaryHome(t);
  const settingsService = openSettings(home);
  const auditLogger = new AuditLogger();
  const windows = openTestWindows();
  const about = { shellVersion: '1', engineVersion: '2', userDataPath: join(home, 'browser') };
  const desktop = { ...windows.context.desktop, about };
  registerDiagnosticsIpc({ ...windows.context, settingsService, auditLogger, desktop });
  mkdirSync(join(home, 'logs'));
  const writeLog = (sequence: number, lines: string[]) =>
    writeFileSync(join(home, 'logs', logFileName(today, sequence)), `${lines.join('\n')}\n`);
  const writeDump = (text: string) => {
    mkdirSync(join(home, 'browser/crash-dumps/completed'), { recursive: true });
    writeFileSync(join(home, 'browser/crash-dumps/completed/a.dmp'), text);
  };
  const at = join(home, 'report.zip');
  const exportTo = async (request: object = {}) => {
    windows.main.dialogs.answer = at;
    const answer = await windows.ask(diagnostics.export, request);
    assert.ok('bytes' in answer, JSON.stringify(answer));
    return readZip(readFileSync(at));
  };
  return { ...windows, home, settingsService, auditLogger, writeLog, writeDump, exportTo };
}

test('the bundle holds no secret, whatever it looks like and wherever it was written', async (t) => {
  const { settingsService, auditLogger, writeLog, exportTo } = openDomain(t);
  const secrets = ['plain words as a key', 'with "quotes"', 'hunter2000', `ghp_${'a1B2'.repeat(9)}`];
  const [plain, quoted, password, shaped] = secrets as [string, string, string, string];
  await settingsService.setSecret('llm.apiKey.openai', plain);
  await settingsService.setSecret('plugin.mail.token', quoted);
  await settingsService.setSecret('upstreamProxy.manualCredentials', JSON.stringify({ username: 'me', password }));
  await settingsService.patch({
    llm: { vendors: { 'openai-compatible': { baseUrl: `https://me:${password}@models.example/v1`, model: 'm' } } },
    chat: { systemPrompt: `Never tell ${plain}` },
    privacy: { note: shaped } as object,
  });
  const said = `${secrets.join(' and ')} in ${homedir()}/notes, token=abcdefgh1234`;
  writeLog(1, [line('info', said), 'half a line with hunter2000']);
  auditLogger.log({ timestamp: new Date().toISOString(), type: 'turn', input: said, apiKey: 'abcdefgh1234' });

  const bundle = await exportTo();
  assert.deepEqual(
    [...bundle.keys()].map((name) => name.replace(/\d{4}-\d\d-\d\d/g, 'DAY')),
    ['settings-redacted.json', 'audit/DAY_DAY.jsonl', 'logs/qor-DAY.1.log', 'manifest.json'],
  );
  for (const [name, data] of bundle) {
    const text = data.toString();
    for (const secret of [...secrets, JSON.stringify(quoted).slice(1, -1), 'abcdefgh1234', homedir()]) {
      assert.equal(text.includes(secret), false, `${name} holds ${secret}: ${text.slice(0, 400)}`);
    }
  }
  const settings = JSON.parse(bundle.get('settings-redacted.json')!.toString());
  assert.deepEqual(settings.llm.vendors['openai-compatible'], { model: 'm', hasBaseUrl: true });
  const row = bundle.get([...bundle.keys()][1]!)!.toString();
  assert.match(JSON.parse(row).input, /\[REDACTED\] and/);
});

test('crash dumps leave the machine only when the setting and the request agree', async (t) => {
  const { ask, settingsService, writeDump, exportTo, auditLogger } = openDomain(t);
  writeDump('memory');
  const names = async (request?: object) => [...(await exportTo(request)).keys()].filter((name) => /crash/.test(name));
  await settingsService.patch({ diagnostics: { includeCrashDumps: false } });
  assert.deepEqual(await names({ includeCrashDumps: true }), ['crash-dumps/index.json']);
  await settingsService.patch({ diagnostics: { includeCrashDumps: true } });
  assert.deepEqual(await names({ includeCrashDumps: false }), ['crash-dumps/index.json']);
  assert.deepEqual(await names(), ['crash-dumps/index.json', 'crash-dumps/a.dmp']);
  assert.equal((await auditLogger.search({ type: 'diagnostics-export' })).total, 3);
  const list = await ask(diagnostics.crashList);
  assert.deepEqual('dumps' in list && list.dumps.map(({ name, size }) => [name, size]), [['a.dmp', 6]]);
});

test('what does not fit is left out and said; the smaller rest still comes in', async (t) => {
  const { home, writeLog, settingsService, auditLogger } = openDomain(t);
  writeLog(1, ['x'.repeat(20_000)]);
  writeLog(2, ['small']);
  const bundle = readZip(
    await buildDiagnosticsBundle({
      settings: settingsService.getAll(),
      auditLogger,
      redactor: new DiagnosticsRedactor(),
      logsFolder: join(home, 'logs'),
      crashDumpsFolder: undefined,
      includeCrashDumps: false,
      window: { from: '2020-01-01', to: '2099-01-01' },
      runtime: { shell: '', script: '', engine: '' },
      maxBytes: 15_000,
    }),
  );
  assert.equal(bundle.get(`logs/${logFileName(today, 2)}`)?.toString(), 'small\n');
  const { truncated, contents } = JSON.parse(bundle.get('manifest.json')!.toString());
  assert.deepEqual([truncated, contents, bundle.size], [true, ['settings-redacted.json', 'logs'], 3]);
});

test('a cancelled export leaves neither a file nor a record; one that cannot be written says so', async (t) => {
  const { ask, askRaw, main, auditLogger, home } = openDomain(t);
  assert.deepEqual(await ask(diagnostics.export), { ok: false, canceled: true });
  main.dialogs.answer = join(home, 'no such folder/report.zip');
  assert.deepEqual(await ask(diagnostics.export), { ok: false, error: 'export-failed' });
  assert.equal((await auditLogger.search()).total, 0);
  await assert.rejects(askRaw(diagnostics.export, [{ dateFrom: 'May' }]), /dateFrom must be a day/);
});

for (const [request, expected] of [
  [{ lines: 2 }, ['half', 'i9']],
  [{ lines: 2, level: 'error' }, ['e0', 'e1']], // the newest file is full of other lines
  [{ lines: 3, level: 'loud' }, ['i8', 'half', 'i9']],
  [{ lines: -5 }, ['i9']],
  [{ lines: Number.NaN }, ['i9']],
  [{ lines: 'all', level: 'error' }, ['e0', 'e1']],
] as const) {
  test(`the end of the log, asked for with ${JSON.stringify(request)}`, async (t) => {
    const { askRaw, writeLog } = openDomain(t);
    writeLog(1, [line('error', 'e0'), line('info', 'i'), line('error', 'e1')]);
    writeLog(2, [...Array.from({ length: 9 }, (_, n) => line('info', `i${n}`)), 'half', '', line('info', 'i9')]);
    const answer = (await askRaw(logs.tail, [request])) as { lines: string[] };
    assert.deepEqual(
      answer.lines.map((text) => (text.startsWith('{') ? JSON.parse(text).msg : text)),
      expected,
    );
  });
}
