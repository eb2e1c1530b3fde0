import type { AppSettings } from '../../shared/app-settings.ts';
import type { InstalledProviderPreset } from '../../shared/models/provider-preset.ts';
import type { MarketplaceSettings } from '../../shared/settings/marketplace.ts';

type Presets = readonly InstalledProviderPreset[];

export const presetOf = (settings: Pick<AppSettings, 'marketplace'>, providerId: string) =>
  settings.marketplace.installedProviderPresets.find((preset) => preset.providerId === providerId);

/** A key was given for one endpoint: it goes with the preset, and when the preset moves to another host. */
export function marketplaceProviderPresetSecretInvalidationIds(before: Presets, after: Presets): string[] {
  const origins = new Map(after.map(({ providerId, baseUrl }) => [providerId, originOf(baseUrl)]));
  return before
    .filter(({ providerId, baseUrl }) => origins.get(providerId) !== originOf(baseUrl))
    .map(({ providerId }) => providerId);
}

const originOf = (baseUrl: string) => URL.parse(baseUrl)?.origin ?? baseUrl;

/** Puts the listed presets back as they were, each in its present place where it still has one. */
export function restoreProviderPresets(
  current: Pick<AppSettings, 'marketplace'>,
  previous: Pick<AppSettings, 'marketplace'>,
  providerIds: readonly string[],
): MarketplaceSettings {
  const listed = new Set(providerIds);
  const restored = new Map(
    previous.marketplace.installedProviderPresets
      .filter(({ providerId }) => listed.has(providerId))
      .map((preset) => [preset.providerId, preset]),
  );
  const kept = current.marketplace.installedProviderPresets.flatMap((preset) => {
    if (!listed.has(preset.providerId)) return [preset];
    const former = restored.get(preset.providerId);
    restored.delete(preset.providerId);
    return former ?? [];
  });
  return { ...current.marketplace, installedProviderPresets: [...kept, ...restored.values()] };
}
