import { type ComponentType, lazy } from 'react';
import type { SettingsTab } from '../../../shared/settings/settings-tabs.ts';
import type { IconName } from '../kit/icon.tsx';

// The pages that this window has. One that is missing here is not listed; a link to it says so.
export const SETTINGS_PAGES: Partial<Record<SettingsTab, { icon: IconName; view: ComponentType }>> = {
  appearance: { icon: 'palette', view: lazy(() => import('./appearance/appearance-tab.tsx')) },
  llm: { icon: 'model', view: lazy(() => import('./llm/llm-tab.tsx')) },
};
