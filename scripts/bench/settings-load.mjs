// Loading the settings and the secrets of a home that has been in use, against reading and parsing the same bytes.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createSecretKey, randomBytes } from 'node:crypto';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';

/**
 * Has to be a multiple of 3, because median slices and indexes by ROUNDS / 3.
 */
const ROUNDS = 60;

export const name = 'settings and secrets: load';
export const limit = 5;

export async function run() {
  const { SettingsService } = await import('../../src/main/settings/settings-service.ts');
  const { createKeyEncryption } = await import('../../src/main/secrets/external-key.ts');
  const home = mkdtempSync(join(tmpdir(), 'qor-bench-'));
  // One key for the whole run: each service that open makes gets the same encryption, so a later
  // one can read the secret that the first one stored.
  const encryption = createKeyEncryption(createSecretKey(randomBytes(32)));
  // A new service for each call, over the same folder, so that a round measures loading and not an
  // instance that is already filled.
  const open = () => new SettingsService({ userDataPath: home, encryption, appVersion: '1.0.0', systemLocale: 'en' });
  try {
    // Has to come first: the baseline reads both files and would throw if they did not exist yet.
    const secretKey = await fill(open());
    const files = [open().settingsPath, open().secretsPath];
    const baseline = await median(() => files.map((path) => JSON.parse(readFileSync(path, 'utf8'))));
    // Times making the service together with reading one secret from it.
    const measured = await median(() => open().getSecret(secretKey));
    return { baseline, measured };
  } finally {
    rmSync(home, { recursive: true, force: true });
  }
}

async function fill(service) {
  const modelEntries = Array.from({ length: 300 }, (_, index) => ({
    id: `maker/model-${index}`,
    name: `Model ${index}`,
    description: 'A model as an endpoint describes it, in a sentence or two of its own words.',
    contextLength: 128_000,
    inputModalities: ['text', 'image'],
  }));
  const models = modelEntries.map(({ id }) => id);
  // Both vendors get the same 300 models, so the settings file carries 600 entries and each id
  // twice more in the plain lists.
  const list = (vendor) => ({ vendor, endpoint: `https://${vendor}.example/v1/models`, models, modelEntries });
  await service.patch({
    appearance: { mode: 'dark', zoomLevel: 1 },
    llm: { provider: 'claude', modelListCache: { a: list('openrouter'), b: list('groq') } },
    system: { recentProjectRoots: Array.from({ length: 10 }, (_, index) => `/home/user/projects/p${index}`) },
  });
  const keys = Array.from({ length: 12 }, (_, index) => `plugin.p${index}.token`);
  // Stored one after another, each write awaited before the next.
  for (const key of keys) await service.setSecret(key, randomBytes(24).toString('hex'));
  return keys[0];
}

async function median(work) {
  const times = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  // Of 60 rounds the first 20 are warm-up; the result is index 20 of the other 40, sorted.
  return times.slice(ROUNDS / 3).toSorted((a, b) => a - b)[ROUNDS / 3];
}
