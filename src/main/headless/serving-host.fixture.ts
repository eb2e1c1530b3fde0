import { modules } from '../composition/modules.ts';
import type { CompositionModule } from '../composition/module.ts';
import { runHeadlessHost } from './headless-host.ts';

// The host with a local API that only says that it is there, and stages that can hang.
const api: CompositionModule = {
  name: 'test-api',
  boot: process.env.TEST_HANG
    ? () => {
        process.stdout.write('hanging\n');
        return new Promise(() => {});
      }
    : undefined,
  services: () => ({ startLocalApi: async () => ({ port: 4711 }) }) as object,
  shutdown: { 'local-api': () => void process.stdout.write('stopped\n') },
};

process.exitCode = await runHeadlessHost({ modules: [...modules, api] }).catch((error: Error) => {
  process.stderr.write(`${error.message}\n`);
  return 1;
});
process.exit();
