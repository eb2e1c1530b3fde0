import { join } from 'node:path';
import { readDevelopmentEnvVar } from '../../boot/dev-flags.ts';
import type { HostServices } from '../composition/host-services.ts';
import { qorHome } from '../home/qor-home.ts';
import { APP_VERSION } from '../release/app-version.ts';
import { ServiceClient } from './service-client.ts';
import { readServicePolicyBase } from './service-policy.ts';

/** The origin of the makers' service. Empty: there is none yet. */
const SERVICE_BASE = '';

/** Nothing when neither the makers nor whoever administers this machine run a service. */
export async function openServiceClient({
  networkFetch,
  isPackaged,
}: Pick<HostServices, 'networkFetch' | 'isPackaged'>): Promise<ServiceClient | undefined> {
  const buildBase = readDevelopmentEnvVar('QOR_SERVICE_BASE_URL') || SERVICE_BASE;
  // A policy that cannot be read may name one: the client will say what is wrong with it.
  const hasPolicy = () => readServicePolicyBase().then(Boolean, () => true);
  if (!buildBase && !(await hasPolicy())) return undefined;
  return new ServiceClient({
    policyBase: () => readServicePolicyBase(),
    buildBase,
    statePath: join(qorHome(), 'service', 'moved.json'),
    fetchImpl: networkFetch,
    appVersion: APP_VERSION,
    allowLoopbackHttp: !isPackaged,
  });
}
