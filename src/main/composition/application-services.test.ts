/*
 * The shutdown of the composed services is tested with small fake modules: its order, its failures
 * and its time limit. A second test checks that a service defined by a getter stays live on the
 * finished object.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createApplicationServices } from './application-services.ts';
import type { HostServices } from './host-services.ts';
import type { CompositionModule } from './module.ts';
import type { BootstrapContext } from './service-map.ts';

const context: BootstrapContext = { host: {} as HostServices, projectRoot: '/', mode: 'headless' };

test('services stop once and in order, and a failure keeps none of the others running', async () => {
  const stopped: string[] = [];
  const stop = (name: string) => () => void stopped.push(name);
  const failing = (name: string) => () => {
    stopped.push(name);
    throw new Error(name);
  };
  const modules: CompositionModule[] = [
    { name: 'a', stops: { tracing: stop('tracing'), 'audit-logger': stop('audit-logger'), alerts: stop('alerts') } },
    {
      name: 'b',
      stops: {
        'mcp-servers': () => new Promise(() => {}),
        'main-turn': stop('main-turn'),
        'routines-scheduler': failing('routines-scheduler'),
      },
    },
  ];
  // Waits 20 ms instead of the default, since the `mcp-servers` step below never settles and has
  // to run into the limit.
  const services = createApplicationServices({}, context, modules, 20);
  const first = services.shutdown();
  // The same promise, not just an equal result: a second call must not run the steps again.
  assert.equal(services.shutdown(), first);
  await assert.rejects(first, (error: AggregateError) => {
    assert.equal(error.message, 'application service shutdown failed');
    assert.deepEqual(
      error.errors.map(({ message }: Error) => message),
      ['routines-scheduler', 'mcp-servers did not close within 20 ms'],
    );
    return true;
  });
  // The order comes from the fixed lists, not from the modules: `a` names tracing first, yet it
  // stops last.
  assert.deepEqual(stopped, ['routines-scheduler', 'alerts', 'main-turn', 'audit-logger', 'tracing']);
});

test('a service that is filled in after the boot is seen by whoever asks later', () => {
  let late: string | undefined;
  const accessor = {
    get toolInvoker() {
      return late;
    },
  };
  const services = createApplicationServices({}, context, [{ name: 'plugins', services: () => accessor as object }]);
  // Assigned after the services were built. Had the getter been read and copied then, the value
  // would still be undefined.
  late = 'there';
  assert.equal((services as object as typeof accessor).toolInvoker, 'there');
});
