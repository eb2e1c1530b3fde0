/*
 * Loads the plugin revocations at boot if the context has sources for them, and otherwise does
 * nothing. The sources must be in the context before this boot runs, as they are read once at its
 * start. Boot waits for the load, so a rejection there fails it.
 */
import { join } from 'node:path';
import { qorHome } from '../../home/qor-home.ts';
import { APP_VERSION } from '../../release/app-version.ts';
import { loadRevocationsAtBoot, type RevocationSources } from '../../service-client/revocations-at-boot.ts';
import type { CompositionModule } from '../module.ts';
import { need } from '../service-map.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    /** Absent without a marketplace, and then nothing is installed that could be called back. */
    revocationSources?: RevocationSources;
  }
}

export const revocations: CompositionModule = {
  name: 'revocations',
  async boot(context) {
    const { revocationSources: sources } = context;
    if (!sources) return;
    const home = qorHome();
    await loadRevocationsAtBoot({
      home,
      pluginRegistryPath: join(home, 'plugins', 'registry.json'),
      appVersion: APP_VERSION,
      sources,
      ...need(context, 'bootAuditLogger'),
    });
  },
};
