/*
 * Starts the sandbox at boot and ends it under `shutdown`, where `stopSandbox` is called without
 * the context.
 */
import { type SandboxServices, startSandbox, stopSandbox } from '../../sandbox/sandbox-stage.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap extends SandboxServices {}
}

export const sandbox: CompositionModule = {
  name: 'sandbox',
  boot: (context) => startSandbox(context),
  shutdown: { 'os-sandbox': () => stopSandbox() },
};
