import { relative, resolve } from 'node:path';
import { runCommand, windowsProgram } from '../../desktop/system-commands.ts';
import { isE2eTestRuntime } from '../../shared/development-env-policy.ts';
import { USER_DATA_DIR } from '../headless/user-data-dir.ts';
import { defaultQorHome } from '../home/qor-home.ts';

// Links go to the user's normal installation: no test, no source run and no second instance takes them over.

export type ProtocolClientDecision =
  | { readonly register: true }
  | {
      readonly register: false;
      readonly reason:
        | 'unpackaged'
        | 'e2e-runtime'
        | 'isolated-qor-home'
        | 'isolated-user-data-dir'
        | 'nsis-per-machine-install'
        | 'nsis-marker-unknown';
    };

export interface ProtocolClientInputs {
  readonly isPackaged: boolean;
  readonly env: NodeJS.ProcessEnv;
  readonly defaultQorHome: string;
  readonly platform: NodeJS.Platform;
  readonly hasUserDataDirSwitch: boolean;
  readonly probeWindowsMarker: () => Promise<'present' | 'absent' | 'unknown'>;
}

export async function shouldRegisterProtocolClient(inputs: ProtocolClientInputs): Promise<ProtocolClientDecision> {
  const { isPackaged, env, platform, hasUserDataDirSwitch, probeWindowsMarker } = inputs;
  const refuse = (reason: (ProtocolClientDecision & { register: false })['reason']) =>
    ({ register: false, reason }) as const;
  if (!isPackaged) return refuse('unpackaged');
  if (isE2eTestRuntime(env)) return refuse('e2e-runtime');
  // A relative path has no letters to compare, and none is left between two spellings of one folder.
  if (env.QOR_HOME && relative(inputs.defaultQorHome, resolve(env.QOR_HOME))) return refuse('isolated-qor-home');
  if (hasUserDataDirSwitch) return refuse('isolated-user-data-dir');
  const marker = platform === 'win32' ? await probeWindowsMarker() : 'absent';
  if (marker === 'present') return refuse('nsis-per-machine-install');
  return marker === 'unknown' ? refuse('nsis-marker-unknown') : { register: true };
}

export const protocolClientInputs = (isPackaged: boolean): ProtocolClientInputs => ({
  isPackaged,
  env: process.env,
  defaultQorHome: defaultQorHome(),
  platform: process.platform,
  hasUserDataDirSwitch: process.argv.some((argument) => argument.startsWith(USER_DATA_DIR)),
  probeWindowsMarker,
});

/** An installation for all users has registered the links for the whole machine. */
async function probeWindowsMarker(): Promise<'present' | 'absent' | 'unknown'> {
  try {
    await runCommand(windowsProgram('System32', 'reg.exe'), ['query', 'HKLM\\Software\\Classes\\qor']);
    return 'present';
  } catch (error) {
    return (error as { code?: unknown }).code === 1 ? 'absent' : 'unknown';
  }
}
