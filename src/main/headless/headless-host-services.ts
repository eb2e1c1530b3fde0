import { mkdirSync } from 'node:fs';
import type { Dispatcher } from 'undici';
import { CodedError } from '../../shared/coded-error.ts';
import type { HostServices } from '../composition/host-services.ts';
import { systemLocale } from '../composition/system-locale.ts';
import { OWNER_ONLY_FOLDER } from '../files/atomic-write.ts';
import { createNodeSecretEncryption } from '../secrets/external-key.ts';
import { createSingleHopFetch } from './headless-fetch.ts';

export interface HeadlessHostNeeds {
  userDataPath: string;
  resourcePath: string;
  /** Where the key of the stored secrets lies; without one none can be read or written. */
  keyFilePath?: string;
  isPackaged: boolean;
}

/** The machine as the services see it when there is no desktop. */
export function createHeadlessHost(needs: HeadlessHostNeeds): HostServices {
  const { userDataPath, resourcePath, keyFilePath, isPackaged } = needs;
  const encryption = createNodeSecretEncryption(keyFilePath);
  mkdirSync(userDataPath, { recursive: true, mode: OWNER_ONLY_FOLDER });
  const forgetProxy = adoptProxyOfEnvironment();
  let dispatcher: Promise<Dispatcher> | undefined;
  const load = () => (dispatcher ??= import('undici').then(({ EnvHttpProxyAgent }) => new EnvHttpProxyAgent()));
  return {
    userDataPath,
    resourcePath,
    isPackaged,
    systemLocale: systemLocale(),
    encryption,
    networkFetch: fetch,
    singleHopNetworkFetch: createSingleHopFetch(load),
    llmFetch: fetch,
    exit: (code) => process.exit(code),
    relaunch() {
      throw new CodedError('relaunch-unsupported');
    },
    async close() {
      try {
        await (await dispatcher)?.destroy();
      } finally {
        forgetProxy?.();
      }
    },
  };
}

/** Most machines have none, and then nothing of the network is loaded before somebody asks for it. */
function adoptProxyOfEnvironment(): (() => void) | undefined {
  const hasProxy = Object.entries(process.env).some(([name, value]) => value && /^https?_proxy$/i.test(name));
  return hasProxy ? process.getBuiltinModule('node:http').setGlobalProxyFromEnv() : undefined;
}
