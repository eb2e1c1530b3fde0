import { mkdirSync } from 'node:fs';
import { CodedError } from '../../shared/coded-error.ts';
import type { HostServices } from '../composition/host-services.ts';
import { systemLocale } from '../composition/system-locale.ts';
import { OWNER_ONLY_FOLDER } from '../files/atomic-write.ts';
import { mayUseProxy } from '../permissions/network/upstream-proxy/host-proxy.ts';
import type { RoutedDispatcher } from '../permissions/network/upstream-proxy/routed-dispatcher.ts';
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
export async function createHeadlessHost(needs: HeadlessHostNeeds): Promise<HostServices> {
  const { userDataPath, resourcePath, keyFilePath, isPackaged } = needs;
  const encryption = createNodeSecretEncryption(keyFilePath);
  mkdirSync(userDataPath, { recursive: true, mode: OWNER_ONLY_FOLDER });
  let network: Promise<RoutedDispatcher> | undefined;
  const load = () =>
    (network ??= import('../permissions/network/upstream-proxy/routed-dispatcher.ts').then(
      (module) => new module.RoutedDispatcher(),
    ));
  // Most machines have none, and then nothing of the network is loaded before somebody asks for it.
  const stopRouting = mayUseProxy() ? (await load()).carryAllRequests() : undefined;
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
      stopRouting?.();
      await (await network)?.destroy();
    },
  };
}
