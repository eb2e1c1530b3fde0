import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { writeUtf8FileAtomicSync } from '../files/atomic-write.ts';
import { qorHome } from '../home/qor-home.ts';
import type { SandboxCapability } from './contracts.ts';
import { unconfined } from './host-shell-plan.ts';

// What the last start found out about the sandbox. It is told to a model before the sandbox is set up, and decides nothing:
// a command waits for the sandbox itself.

const worked = () => join(qorHome(), 'sandbox', 'worked');
const failed = () => join(qorHome(), 'sandbox', 'failed');

export function rememberSandboxStart(didWork: boolean): void {
  const [now, before] = didWork ? [worked(), failed()] : [failed(), worked()];
  rmSync(before, { force: true });
  if (!existsSync(now)) writeUtf8FileAtomicSync(now, '');
}

/** Nothing before the first start. */
export function foreseenCapability(): SandboxCapability | undefined {
  const { platform } = process;
  if (existsSync(failed())) return unconfined(platform, 'No sandbox could be set up at the last start.');
  if (!existsSync(worked())) return undefined;
  return {
    kind: 'asrt',
    confidence: 'assumed',
    platform,
    reason: 'As at the last start.',
    confines: { filesystem: true, network: true, process: true },
  };
}
