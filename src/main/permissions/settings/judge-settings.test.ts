/*
 * Checks how stored judge settings are cleaned up, changed, rolled back and read when damaged. The
 * table feeds raw values to `normalizeJudgeSettings` and looks at the issues it reports. The later
 * tests work on real files in one temporary folder, where each uses a file name of its own, and
 * compare what is on disk after `patchJudgeSettings` has run.
 */
import assert from 'node:assert/strict';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { ModelPickerOptions } from '../../../shared/models/model-picker-options.ts';
import { DEFAULT_JUDGE_SETTINGS, normalizeJudgeSettings, readJudgeSettings } from './judge-settings.ts';
import { patchJudgeSettings } from './patch-judge-settings.ts';

/**
 * Only 'openai' has models here. 'team/large' holds a slash itself, so 'openai/team/large' must be
 * split at its first slash.
 */
const models: ModelPickerOptions = { optionsFor: (vendor) => (vendor === 'openai' ? ['small', 'team/large'] : []) };

let folder: string;
before(async () => {
  folder = await mkdtemp(join(tmpdir(), 'qor-judge-'));
});
after(() => rm(folder, { recursive: true, force: true }));

/**
 * One stage that is valid as it stands, with `fields` laid over it. The spread is shallow: a given
 * `external` replaces the whole object, so the row with a `command` has no `url` left.
 */
const stage = (fields: object) => ({
  chain: [{ provider: 'external', external: { url: 'https://j.test' }, ...fields }],
});
const url = (text: string) => stage({ external: { url: text } });

// The third entry is the issue that must be reported, or undefined where the value has to pass
// without one.
for (const [name, raw, issue] of [
  ['nothing stored', undefined, undefined],
  ['an empty chain', { chain: [] }, undefined],
  ['a model of the picker, with a slash in its name', { model: 'openai/team/large' }, undefined],
  ['a model that is not offered', { model: 'openai/huge' }, /^model 'huge' is not offered .*reviewer unavailable$/],
  ['a model of an unknown provider', { model: 'nobody/x' }, /^model provider 'nobody' is not a configured LLM/],
  [
    'five stages',
    { chain: Array(5).fill({ provider: 'builtin-llm' }) },
    /^chain allows at most 4 stages; judge disabled$/,
  ],
  ['two stages of one name', { chain: Array(2).fill({ provider: 'builtin-llm' }) }, /'builtin-llm' is duplicated/],
  ['a confidence of a built-in stage', { chain: [{ provider: 'builtin-llm', escalateBelow: 0.5 }] }, /not supported/],
  ['a confidence at the limit', stage({ escalateBelow: 1 }), undefined],
  ['a confidence over it', stage({ escalateBelow: 1.5 }), /must be a number in \[0, 1\]; judge disabled/],
  ['a password in an address', url('https://a:b@j.test'), /must not embed credentials/],
  ['an open connection to somebody else', url('http://j.test'), /must be https, or http on a loopback host/],
  ['an open connection to this computer', url('http://127.0.0.1:9/x'), undefined],
  ['a program found by its name alone', stage({ external: { command: ['judge'] } }), /absolute path/],
  ['a single judge of old', { provider: 'builtin-llm' }, undefined],
  ['both forms', { provider: 'builtin-llm', chain: [] }, /not both; judge disabled/],
  ['other thresholds', { breaker: { consecutive: 9 } }, /^breaker thresholds/],
  ['a deadline beyond the range', { timeoutMs: 1 }, /^timeoutMs must be an integer in/],
  ['a category that is no switch', { categories: { shell: 'no' } }, /^categories\.shell must be boolean$/],
] as const) {
  test(`stored judge settings: ${name}`, () => {
    const { issues, settings, chainRejected } = normalizeJudgeSettings(raw, models);
    if (issue) assert.match(issues.join(), issue);
    else assert.deepEqual(issues, []);
    // The wording of the issue tells whether the chain must be rejected: "disabled" or
    // "thresholds" means yes. A model that isn't offered, a bad deadline or a bad category is
    // reported too, but leaves the chain standing. A missing flag counts as false.
    assert.equal(chainRejected === true, issue !== undefined && /disabled|thresholds/.test(issues.join()));
    // Holds for the row with `consecutive: 9` as well: other thresholds are reported and not taken
    // over.
    assert.deepEqual(settings.breaker, DEFAULT_JUDGE_SETTINGS.breaker);
  });
}

test('a change leaves alone what it does not name, also what could not be used', async () => {
  const path = join(folder, 'refused.json');
  const stored = { other: 1, permissions: { judge: { model: 'openai/huge', chain: 'broken', mode: 'shadow' } } };
  await writeFile(path, JSON.stringify(stored));
  const { settings } = await patchJudgeSettings({ timeoutMs: 2000, categories: { read: false } }, models, path);
  // The patch names `read` alone; the other three switches come out as true.
  assert.deepEqual(settings.categories, { read: false, write: true, shell: true, network: true });
  const saved = JSON.parse(await readFile(path, 'utf8')) as typeof stored;
  assert.equal(saved.other, 1);
  // `categories` and `breaker` are set to undefined on both sides to keep them out of the
  // comparison, which is strict about keys. The unusable model and chain are still there word for
  // word, while `chainDeadlineMs` was written with its default although the change did not name
  // it.
  assert.deepEqual(
    { ...saved.permissions.judge, categories: undefined, breaker: undefined },
    {
      model: 'openai/huge',
      chain: 'broken',
      mode: 'shadow',
      timeoutMs: 2000,
      chainDeadlineMs: DEFAULT_JUDGE_SETTINGS.chainDeadlineMs,
      categories: undefined,
      breaker: undefined,
    },
  );
  // The same model that was left alone as stored content is refused once a change names it.
  await assert.rejects(patchJudgeSettings({ model: 'openai/huge' }, models, path), { code: 'invalid-judge-settings' });
  await assert.rejects(patchJudgeSettings({ secret: 1 }, models, path), /contains unknown fields/);
});

test('a change can be taken back, unless somebody else has changed the judge since', async () => {
  const path = join(folder, 'rollback.json');
  await writeFile(path, '{"chat":{}}');
  const first = await patchJudgeSettings({ model: 'openai/small' }, models, path);
  await first.rollback();
  // The file had no `permissions` before, so the rollback must take away the whole section and not
  // just the model.
  assert.deepEqual(JSON.parse(await readFile(path, 'utf8')), { chat: {} });
  const second = await patchJudgeSettings({ chain: [] }, models, path);
  // This change comes between the second one and its rollback. The rollback is then refused, and
  // the mode set here survives.
  await patchJudgeSettings({ mode: 'shadow' }, models, path);
  await assert.rejects(second.rollback(), /Judge settings changed before rollback/);
  assert.equal(readJudgeSettings(models, path).settings.mode, 'shadow');
});

test('a file that cannot be read leaves no judge to trust', async () => {
  const path = join(folder, 'damaged.json');
  await writeFile(path, '{');
  // The text is cut off after its first brace. Reading it does not throw but sets `unreadable`, so
  // a caller has to look at that flag.
  assert.equal(readJudgeSettings(models, path).unreadable, true);
});
