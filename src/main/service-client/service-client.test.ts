/*
 * Tests the service client from its parsers up to whole moves between servers. Tables cover
 * origins, service documents and policy files; the tests in between run the client against local
 * HTTP servers whose answers can be changed while they run, or against a fetch that fails. Each
 * client gets a temporary state path, and opening a second one on the same path plays a new start
 * of the application.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { ServiceClient, type ServiceClientOptions } from './service-client.ts';
import { parseServiceDocument, SERVICE_DOCUMENT_PATH } from './service-document.ts';
import { validateServiceOrigin } from './service-origin.ts';
import { readServicePolicyBase } from './service-policy.ts';

const BASE = 'https://service.example';

// A string is the normalized result, a pattern the expected error. Plain http passes here for
// localhost alone, because the rules allow loopback.
for (const [value, expected] of [
  [`${BASE}/`, BASE],
  ['http://localhost:8080', 'http://localhost:8080'],
  ['service', /is not a URL/],
  ['http://service.example', /must be https/],
  [`${BASE}/path`, /must be an origin/],
] as const) {
  test(`the base "${value}" ${expected instanceof RegExp ? `is refused: ${expected.source}` : 'is taken'}`, () => {
    const validate = () => validateServiceOrigin(value, { allowLoopbackHttp: true });
    if (expected instanceof RegExp) assert.throws(validate, expected);
    else assert.equal(validate(), expected);
  });
}

// A null path counts as absent, so the first row yields telemetry only. URL parsing reads a
// backslash as a slash and strips tabs, so "/\t/evil.example" would turn into "//evil.example" and
// lead to another host.
for (const [name, fields, expected] of [
  ['paths of its own', { telemetry: '/t', announcements: null }, { telemetry: `${BASE}/t` }],
  ['another host', { telemetry: '//evil.example/t' }, /telemetry must be a path on the service origin/],
  ['a backslash', { announcements: '/\\evil.example' }, /announcements must be a path/],
  ['a tab that hides a host', { telemetry: '/\t/evil.example' }, /leaves the service origin/],
  ['a move to no URL', { movedTo: 7 }, /movedTo must be a URL/],
  ['a move to this machine', { movedTo: 'https://localhost' }, /must not lead to this machine/],
  ['another version', { schemaVersion: 2 }, /not a schemaVersion 1 service document/],
] as const) {
  test(`a service document with ${name} is ${expected instanceof RegExp ? 'refused' : 'read'}`, () => {
    const parse = () => parseServiceDocument({ schemaVersion: 1, ...fields }, BASE);
    if (expected instanceof RegExp) assert.throws(parse, expected);
    else assert.deepEqual(parse(), expected);
  });
}

/** Answers its paths with the given values; a number is a status. */
async function serve(t: TestContext, answers: Record<string, unknown>): Promise<string> {
  const server = createServer((request, response) => {
    // Looked up at each request, so a test can change the answers of a running server.
    const answer = answers[request.url ?? ''] ?? 404;
    // Without this, kept-alive connections could hold the server open after the test.
    response.setHeader('connection', 'close');
    // Every status carries a location, so a 302 is a real redirect; its target has no answer of
    // its own and would give 404.
    if (typeof answer === 'number') response.writeHead(answer, { location: '/elsewhere' }).end();
    else response.end(JSON.stringify(answer));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const document = (fields: object = {}) => ({ [SERVICE_DOCUMENT_PATH]: { schemaVersion: 1, ...fields } });

function clientOf(t: TestContext, options: Partial<ServiceClientOptions>) {
  const folder = mkdtempSync(join(tmpdir(), 'qor-service-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  // The state folder does not exist yet, so the client has to create it before it can store a
  // move.
  const statePath = join(folder, 'state', 'moved.json');
  const common = { policyBase: async () => undefined, fetchImpl: fetch, appVersion: '1.0.0', allowLoopbackHttp: true };
  // Later spreads win: what is given on opening overrides the options of the test, and those
  // override the common ones.
  const open = (more: object = {}) => new ServiceClient({ ...common, statePath, buildBase: BASE, ...options, ...more });
  return { open, statePath };
}

test('a move that both ends confirm is followed at every start, until another base is built in', async (t) => {
  const answers: Record<string, unknown> = document();
  const from = await serve(t, answers);
  const to = await serve(t, document({ movedFrom: from, telemetry: '/t' }));
  // Set afterwards, because each server must name the other and the second address is known only
  // once it listens.
  answers[SERVICE_DOCUMENT_PATH] = { schemaVersion: 1, movedTo: to };
  const { open, statePath } = clientOf(t, { buildBase: from });
  const client = open();
  assert.equal(client.telemetryEndpoint(), undefined);
  // Two calls at once must share one resolution; the strict comparison below checks that both get
  // the same object.
  const [first, joined] = await Promise.all([client.refresh(), client.refresh()]);
  assert.equal(first, joined);
  assert.deepEqual([first.base, first.source, client.telemetryEndpoint()], [to, 'moved', `${to}/t`]);

  answers[SERVICE_DOCUMENT_PATH] = { schemaVersion: 1 }; // the old place has forgotten it
  // The old server no longer names the move, so this new client can know the target only from the
  // stored record.
  assert.equal((await open().refresh()).base, to);
  const other = await serve(t, document());
  // The record belongs to the former build base. With another one built in it no longer applies,
  // and its file must be gone.
  assert.equal((await open({ buildBase: other }).refresh()).source, 'build');
  assert.ok(!existsSync(statePath));
});

test('a move that its target does not know of is not followed', async (t) => {
  // The target names a different origin as its former place, so the second confirmation fails and
  // nothing may be stored.
  const target = await serve(t, document({ movedFrom: 'https://other.example' }));
  const { open, statePath } = clientOf(t, { buildBase: await serve(t, document({ movedTo: target })) });
  assert.equal((await open().refresh()).source, 'build');
  assert.ok(!existsSync(statePath));
});

test('what is announced stays when the service fails, and goes when another service is in force', async (t) => {
  const answers: Record<string, unknown> = {
    ...document({ announcements: '/news' }),
    '/news': [{ id: 1, title: 'T', body: 'B', level: 'info', created_at: '2027-01-01' }],
  };
  const base = await serve(t, answers);
  // The policy is asked through a function, so changing this variable puts another service in
  // force for the same client.
  let ordered: string | undefined = base;
  const client = clientOf(t, { policyBase: async () => ordered }).open();
  const list = await client.announcements();
  assert.deepEqual(
    list.map(({ id, createdAt }) => [id, createdAt]),
    [[1, '2027-01-01']],
  );
  answers['/news'] = 302;
  // Strict equality of arrays means the very same list was kept, not an equal one parsed again.
  assert.equal(await client.announcements(), list);
  // Valid JSON, but no list: parseAnnouncements would make an empty array of it, so getting the
  // old list back shows that the answer counted as a failure.
  answers['/news'] = 'x'.repeat(600_000);
  assert.equal(await client.announcements(), list);
  // This server answers 404 to everything. The error must come through, because the kept list
  // belongs to the former service.
  ordered = await serve(t, {});
  await assert.rejects(client.announcements(), { name: 'ServiceClientError', message: /HTTP 404/ });
});

test('a service that cannot be reached is left alone for a while', async (t) => {
  let asked = 0;
  let now = 0;
  // One promise for each expected request. The optional call lets a surplus request pass without a
  // crash, to be caught by the final count.
  const answered = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const fetchImpl = async () => {
    answered[asked++]?.resolve();
    throw new Error('offline');
  };
  const client = clientOf(t, { fetchImpl, now: () => now }).open();
  client.ensureResolved();
  await answered[0]!.promise;
  await assert.rejects(client.refresh(), /offline/); // joins the first
  // The clock has not moved since the failure, so this call must not ask again.
  client.ensureResolved();
  now += 3_600_000;
  client.ensureResolved();
  await answered[1]!.promise;
  // Two requests in total: neither the joined refresh nor the early retry caused one.
  assert.equal(asked, 2);
});

// Undefined text means that no file is written, and undefined as the result that no service is
// named. JSON.parse would silently keep the last of two equal keys, so the duplicate has to be
// found in another way. Unlike in the first table, http is refused for localhost too.
for (const [text, expected] of [
  [undefined, undefined],
  ['{"marketplaces":{}}', undefined],
  ['{"service":{"baseUrl":"https://service.example/"}}', BASE],
  ['[]', /the policy file must be a JSON object/],
  ['{"service":{},"service":{}}', /duplicate key/],
  ['{"service":{"baseUrl":"https://service.example","more":1}}', /service must be/],
  ['{"service":{"baseUrl":"http://localhost"}}', /must be https/],
] as const) {
  test(`the policy ${text ?? 'that is absent'} names ${expected instanceof RegExp ? 'nothing that can be used' : (expected ?? 'no service')}`, async (t) => {
    const folder = mkdtempSync(join(tmpdir(), 'qor-policy-'));
    t.after(() => rmSync(folder, { recursive: true, force: true }));
    const path = join(folder, 'policy.json');
    if (text !== undefined) writeFileSync(path, text);
    if (expected instanceof RegExp) await assert.rejects(readServicePolicyBase(path), expected);
    else assert.equal(await readServicePolicyBase(path), expected);
  });
}
