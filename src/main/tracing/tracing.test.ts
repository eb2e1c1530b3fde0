import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { test } from 'node:test';
import { context, trace } from '@opentelemetry/api';
import { temporaryHome } from '../home/temporary-home.fixture.ts';
import { createStepTracer } from './step-tracer.ts';
import { parseTelemetryEnv } from './telemetry-config.ts';
import { initializeTracing } from './tracing.ts';

function forgetGlobals(): void {
  trace.disable();
  context.disable();
}

test('the steps of a turn stand on its span, those between turns on one of their own, and nothing private in either', async (t) => {
  const home = temporaryHome(t);
  t.after(forgetGlobals);
  const { tracer, enabled, forceFlush, shutdown } = await initializeTracing(parseTelemetryEnv('', '1'), '1.2.3');
  assert.ok(enabled);
  const steps = createStepTracer('session-1', tracer);
  await tracer.startActiveSpan('qor.turn', async (turn) => {
    await Promise.resolve(); // the span goes along with what the turn waits for
    steps.step('COMPACTION_RESULT', { status: 'applied', removedCount: 3, estimatedAfter: Number.NaN, user: 'text' });
    turn.end();
  });
  steps.step('COMPACTION_RESULT', { status: 'odd', message: 'cannot read /home/ada', compactNum: {} });
  await forceFlush();
  await shutdown();

  const text = readFileSync(join(home, 'traces', 'spans', 'trace-spans.jsonl'), 'utf8');
  const [turn, step] = text
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));
  assert.equal(turn.name, 'qor.turn');
  assert.ok(!('parentSpanId' in turn) && turn.durationMs >= 0 && turn.startTimeMs > 1.6e12);
  assert.deepEqual(turn.events[0].attributes, {
    'qor.step': 'COMPACTION_RESULT',
    'qor.step.status': 'applied',
    'qor.step.removedCount': 3,
  });
  assert.deepEqual([step.name, step.attributes], ['qor.step', { 'qor.session_id': 'session-1' }]);
  assert.deepEqual(step.events[0].attributes, { 'qor.step': 'COMPACTION_RESULT' });
});

test('a collector gets the spans over HTTP', async (t) => {
  t.after(forgetGlobals);
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close());
  const received = once(server, 'request').then(async ([request, response]) => {
    const body = await buffer(request);
    response.setHeader('connection', 'close').end('{}');
    return body.toString('latin1');
  });
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/traces`;
  const { tracer, shutdown } = await initializeTracing(parseTelemetryEnv(`otlp:${address}`), '1.2.3');
  tracer.startSpan('qor.turn').end();
  await shutdown();
  assert.match(await received, /qor\.turn/);
});

test('a folder that cannot be made turns tracing off', async (t) => {
  const home = temporaryHome(t);
  writeFileSync(join(home, 'traces'), '');
  const { enabled, shutdown } = await initializeTracing(parseTelemetryEnv('', '1'), '1.2.3');
  assert.ok(!enabled && !existsSync(join(home, 'traces', 'spans')));
  await shutdown();
});
