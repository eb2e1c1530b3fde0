/*
 * Exercises the corporate certificate from lookup to use: trust in this process, the bundle for
 * child processes, the cached file and the settings that steer it. Each test works in a temporary
 * home, and most replace the system's trust store with a list that counts how often it is asked.
 * That count tells a cache hit from a fresh lookup. The first test changes the process-wide trust
 * list and therefore puts it back afterwards.
 */
import assert from 'node:assert/strict';
import { X509Certificate } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { temporaryHome } from '../home/temporary-home.fixture.ts';
import { EXPIRED_ROOT, ROOT, SERVER_CERTIFICATE, SERVER_KEY } from './certificates.fixture.ts';
import { corporateCaOptions, namedCorporateCa } from './corporate-ca-options.ts';
import { acquireCorporateCa, injectCorporateCa, renewCorporateCaCache } from './corporate-ca.ts';
import type { TrustStoreLookups } from './trust-store.ts';

const options = { enabled: true, commonName: 'Example Root CA', debugLog: false };

/**
 * Compared by fingerprint, so that differences in PEM line breaks or spacing do not matter.
 */
const fingerprints = (certificates: string[]) =>
  new Set(certificates.map((pem) => new X509Certificate(pem).fingerprint256));

/**
 * The lookup reads store.certificates at each call, so a test can swap the list later and act as a
 * system whose trust has changed.
 */
function storeOf(...certificates: string[]) {
  const store = { certificates, asked: 0 };
  const lookup = () => {
    store.asked += 1;
    return store.certificates;
  };
  // Registered under the platform the test runs on, since the lookup is chosen by
  // process.platform.
  const lookups: TrustStoreLookups = { [process.platform]: lookup };
  return { store, lookups };
}

test('a server that the organisation vouches for is trusted, by child processes too, and what was trusted still is', async (t) => {
  const home = temporaryHome(t);
  const before = { certificates: getCACertificates('default'), extra: process.env.NODE_EXTRA_CA_CERTS };
  const server = createServer({ key: SERVER_KEY, cert: SERVER_CERTIFICATE }, (_request, response) => {
    response.setHeader('connection', 'close').end('hello');
  });
  // Port 0 lets the system pick a free one, which is read back from server.address() below.
  await new Promise<void>((resolve) => server.listen(0, 'localhost', resolve));
  t.after(() => {
    server.close();
    setDefaultCACertificates(before.certificates);
    // Assigning undefined to an environment variable would store the text "undefined", so a
    // variable that was absent has to be deleted.
    if (before.extra === undefined) delete process.env.NODE_EXTRA_CA_CERTS;
    else process.env.NODE_EXTRA_CA_CERTS = before.extra;
  });
  const address = `https://localhost:${(server.address() as AddressInfo).port}/`;
  // The same request must fail first, or its success after the injection would prove nothing.
  await assert.rejects(fetch(address), TypeError);

  // Of these three only ROOT should pass the filter: the others stand for a server's certificate
  // and a root that has run out.
  const { store, lookups } = storeOf(SERVER_CERTIFICATE, EXPIRED_ROOT, ROOT);
  await injectCorporateCa(options, lookups);
  assert.equal(await (await fetch(address)).text(), 'hello');
  // setDefaultCACertificates replaces the whole list, so this would fail if the injection passed
  // only the new certificate.
  assert.ok(fingerprints(getCACertificates('default')).isSupersetOf(fingerprints(before.certificates)));
  const bundle = process.env.NODE_EXTRA_CA_CERTS!;
  assert.ok(bundle.startsWith(home) && readFileSync(bundle, 'utf8').includes(ROOT.trim()));

  // The next start asks no store, and hands the certificate to its children all the same.
  writeFileSync(bundle, '');
  await injectCorporateCa(options, lookups);
  // Still one: the second injection found the cached file, and the renewal it scheduled is a
  // minute away on a timer that does not keep the process alive.
  assert.equal(store.asked, 1);
  assert.ok(readFileSync(bundle, 'utf8').includes(ROOT.trim()));
});

test('a kept certificate is looked up again once it has run out, and goes when the system no longer trusts it', async (t) => {
  const home = temporaryHome(t);
  const { store, lookups } = storeOf(ROOT);
  const { path, source, certCount } = await acquireCorporateCa(options, lookups);
  assert.deepEqual([source, certCount], ['extracted', 1]);
  assert.equal((await acquireCorporateCa(options, lookups)).source, 'cache');

  // The cached file still parses, but its certificate has expired, so the store is asked again and
  // the file is overwritten.
  writeFileSync(path, EXPIRED_ROOT);
  assert.equal((await acquireCorporateCa(options, lookups)).source, 'extracted');

  store.certificates = [];
  await renewCorporateCaCache(options, lookups);
  assert.ok(!existsSync(path));
  assert.equal((await acquireCorporateCa(options, lookups)).source, 'none');
  // Acquiring and renewing write only the cache file, so once that is removed the folder must be
  // empty, without leftovers from atomic writes.
  assert.deepEqual(readdirSync(join(home, 'certificates')), []);
});

test('nothing is looked up when it is turned off, even with a kept certificate', async (t) => {
  temporaryHome(t);
  const { store, lookups } = storeOf(ROOT);
  await acquireCorporateCa(options, lookups);
  const off = { ...options, enabled: false };
  // The one lookup is from the enabled call above. Turned off, the function returns before it even
  // reads the cached file.
  assert.deepEqual([(await acquireCorporateCa(off, lookups)).source, store.asked], ['none', 1]);
  // A system that nobody knows how to ask is no reason not to start.
  await injectCorporateCa({ ...options, commonName: 'Another Root CA' }, {});
});

test('the settings name the certificate, and the environment has the last word', (t) => {
  const home = temporaryHome(t);
  // With no settings file the name equals the default, which counts as nobody having named one.
  assert.equal(namedCorporateCa(), undefined);
  writeFileSync(
    join(home, 'settings.json'),
    '{"system":{"corpCaCommonName":" Example Root CA ","corpCaDebugLog":true}}',
  );
  // The spaces around the stored name are gone, and enabled, which the file does not mention,
  // comes from the default.
  assert.deepEqual(corporateCaOptions(), { ...options, debugLog: true });
  assert.ok(namedCorporateCa());
  process.env.QOR_SKIP_CORP_CA = '1';
  t.after(() => delete process.env.QOR_SKIP_CORP_CA);
  assert.equal(corporateCaOptions().enabled, false);
  assert.equal(namedCorporateCa(), undefined);
});
