import { attachLogFiles } from '../../logging/log-sink.ts';
import type { SingleHopFetch } from '../host-services.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    relaunchApp(): void;
    singleHopNetworkFetch: SingleHopFetch;
  }
}

export const core: CompositionModule = {
  name: 'core',
  boot({ host }) {
    if (host.isPackaged) attachLogFiles();
    return { relaunchApp: () => host.relaunch(), singleHopNetworkFetch: host.singleHopNetworkFetch };
  },
};
