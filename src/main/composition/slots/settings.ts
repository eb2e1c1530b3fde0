import { existsSync } from 'node:fs';
import { adoptLocale } from '../../../i18n/runtime.ts';
import { createLogger } from '../../logging/logger.ts';
import { logsDir, pruneLogsByAge } from '../../logging/log-files.ts';
import { APP_VERSION } from '../../release/app-version.ts';
import { qorHome } from '../../home/qor-home.ts';
import { followProxySettings } from '../../permissions/network/upstream-proxy/host-proxy.ts';
import type { SecretEncryption } from '../../secrets/secret-encryption.ts';
import { SettingsService } from '../../settings/settings-service.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    settingsService: SettingsService;
    /** Why the stored secrets cannot be used in this run. */
    secretsFailure?: unknown;
  }
}

declare module '../host-services.ts' {
  interface HostEncryption extends SecretEncryption {}
}

const log = createLogger('settings');

export const settings: CompositionModule = {
  name: 'settings',
  async boot({ host }) {
    const settingsService = new SettingsService({
      userDataPath: qorHome(),
      secretPolicy: host.isPackaged ? 'packaged' : 'development',
      encryption: host.encryption,
      appVersion: APP_VERSION,
      systemLocale: host.systemLocale,
    });
    followProxySettings(settingsService);
    const secretsFailure = await bringSecretsUpToDate(settingsService);
    if (existsSync(logsDir())) pruneLogsByAge(logsDir(), settingsService.get('diagnostics').logRetentionDays);

    const adoptLanguage = () => adoptLocale(settingsService.get('appearance').language);
    settingsService.onChanged('appearance', () => void adoptLanguage());
    await adoptLanguage();
    return { settingsService, ...(secretsFailure !== undefined && { secretsFailure }) };
  },
};

// A locked keyring or a damaged document must not keep the user out of everything else. What is not done is tried again at
// the next start, and reading a secret says what is wrong.
async function bringSecretsUpToDate(service: SettingsService): Promise<unknown> {
  let failure: unknown;
  try {
    await service.migrateSecrets();
    await service.deleteRetiredLlmVendorApiKeys();
  } catch (error) {
    failure = error;
    log.warn({ err: error }, 'the stored secrets could not be brought up to date');
  }
  await service.deleteWithheldSecrets();
  return failure;
}
