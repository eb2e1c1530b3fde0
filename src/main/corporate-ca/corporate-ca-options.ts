import { envForcedStringForSettingsPath, resolveEnvBackedBoolean } from '../../shared/env-backed-settings.ts';
import { normalizeCorpCaCommonName } from '../../shared/settings/corp-ca-common-name.ts';
import { DEFAULT_SYSTEM } from '../../shared/settings/system.ts';
import { readEarlySettings } from '../desktop-boot/early-settings.ts';

export interface CorporateCaOptions {
  enabled: boolean;
  /** Of the organisation's root certificate in the trust store of the system. */
  commonName: string;
  debugLog: boolean;
}

/** Read before there is a settings service: the first request may be one of its own. */
export function corporateCaOptions(): CorporateCaOptions {
  const { corpCaEnabled, corpCaCommonName, corpCaDebugLog } = readEarlySettings().system ?? {};
  const flag = (name: 'corpCaEnabled' | 'corpCaDebugLog', stored: unknown) =>
    resolveEnvBackedBoolean(
      `system.${name}`,
      typeof stored === 'boolean' ? stored : undefined,
      process.env,
      DEFAULT_SYSTEM[name],
    );
  return {
    enabled: flag('corpCaEnabled', corpCaEnabled),
    commonName:
      envForcedStringForSettingsPath('system.corpCaCommonName') ??
      normalizeCorpCaCommonName(corpCaCommonName) ??
      DEFAULT_SYSTEM.corpCaCommonName,
    debugLog: flag('corpCaDebugLog', corpCaDebugLog),
  };
}

/** Whoever must start quickly looks for a certificate only when somebody has named one. */
export function namedCorporateCa(): CorporateCaOptions | undefined {
  const options = corporateCaOptions();
  return options.enabled && options.commonName !== DEFAULT_SYSTEM.corpCaCommonName ? options : undefined;
}
