import { type ComponentType, lazy } from 'react';
import type { SettingsTab } from '../../../shared/settings/settings-tabs.ts';
import type { IconName } from '../kit/icon.tsx';

// The pages that this window has. One that is missing here is not listed; a link to it says so.
export const SETTINGS_PAGES: Partial<Record<SettingsTab, { icon: IconName; view: ComponentType }>> = {
  general: { icon: 'home', view: lazy(() => import('./general/general-tab.tsx')) },
  appearance: { icon: 'palette', view: lazy(() => import('./appearance/appearance-tab.tsx')) },
  llm: { icon: 'model', view: lazy(() => import('./llm/llm-tab.tsx')) },
  chat: { icon: 'message', view: lazy(() => import('./chat/chat-tab.tsx')) },
  permissions: { icon: 'shield', view: lazy(() => import('./permissions/permissions-tab.tsx')) },
  privacy: { icon: 'lock', view: lazy(() => import('./privacy/privacy-tab.tsx')) },
  web: { icon: 'globe', view: lazy(() => import('./web/web-tab.tsx')) },
  roles: { icon: 'agent', view: lazy(() => import('./roles/roles-tab.tsx')) },
  shortcuts: { icon: 'keyboard', view: lazy(() => import('./shortcuts/shortcuts-tab.tsx')) },
  audit: { icon: 'history', view: lazy(() => import('./audit/audit-tab.tsx')) },
  about: { icon: 'info', view: lazy(() => import('./about/about-tab.tsx')) },
};
