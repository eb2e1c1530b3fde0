/*
 * Draws a searchable picker of vendors and reports the picked id to its caller. The options come
 * from the caller or, by default, from the full vendor list, and those installed as marketplace
 * presets carry a badge. The component must stand inside the settings page, whose form supplies
 * the presets.
 */
import type { ReactNode } from 'react';
import { LLM_VENDORS, llmVendorLabel } from '../../../../shared/models/vendors.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Badge } from '../blocks/badge.tsx';
import { PickSelect } from '../blocks/pick-select.tsx';
import { useSettingsForm } from '../form/use-settings-orchestration.ts';
import { useSettingsPage } from '../settings-page.ts';

export interface VendorOption {
  id: string;
  label: string;
}

/**
 * Built once when the module loads, so the default of the vendors prop is the same array on each
 * render.
 */
const ALL_VENDORS: readonly VendorOption[] = LLM_VENDORS.map((id) => ({ id, label: llmVendorLabel(id) }));

interface VendorSelectProps {
  value: string | undefined;
  onValueChange: (vendorId: string) => void;
  vendors?: readonly VendorOption[];
  placeholder: ReactNode;
  label?: string;
  className?: string;
}

export function VendorSelect({
  value,
  onValueChange,
  vendors = ALL_VENDORS,
  placeholder,
  label,
  className,
}: VendorSelectProps) {
  const { t } = useI18n();
  const { settings } = useSettingsForm(useSettingsPage().form);
  // Without settings there are no presets, and the options simply appear without badges.
  const presets = settings?.marketplace.installedProviderPresets ?? [];
  // The search text holds both id and label, so either finds the vendor. An option gets content of
  // its own only if its id equals the providerId of an installed preset.
  return (
    <PickSelect
      label={label ?? t('llmTab.vendorLabel')}
      testId="vendor-select"
      value={value}
      onPick={onValueChange}
      placeholder={placeholder}
      className={className}
      options={vendors.map((vendor) => ({
        value: vendor.id,
        label: vendor.label,
        searchText: `${vendor.id} ${vendor.label}`,
        content: presets.some(({ providerId }) => providerId === vendor.id) ? (
          <span className="flex items-center gap-2">
            {vendor.label}
            <Badge>{t('llmTab.marketplaceInstalledBadge')}</Badge>
          </span>
        ) : undefined,
      }))}
      search={{
        placeholder: t('llmTab.vendorSearchPlaceholder'),
        label: t('llmTab.vendorSearchAriaLabel'),
        noResults: t('llmTab.vendorNoResults'),
      }}
    />
  );
}
