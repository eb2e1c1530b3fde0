import { use } from 'react';
import type { BrowserTabRegistry } from '../../shell/surfaces/browser-tab-registry.ts';
import { WindowServicesContext } from '../../shell/window-services.ts';

/** The web pages of this window; nothing in a window that cannot show any. */
export const useOptionalPages = (): BrowserTabRegistry | undefined => use(WindowServicesContext).browserTabs;
