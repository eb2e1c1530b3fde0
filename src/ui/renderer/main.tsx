/*
 * Starts the page: it finds the bridge's API, reads the start state, makes the window's services
 * and renders the React tree inside their contexts. A failure on the way rejects `start` and is
 * shown in the root element instead. The import of `trusted-types.ts` comes first because modules
 * are evaluated in import order, so its effects are in place before the other modules run.
 */
import './trusted-types.ts';
import './theme/theme.css';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { normalizeLocale } from '../../i18n/runtime.ts';
import { DEFAULT_APPEARANCE } from '../../shared/appearance.ts';
import { applyAppearance } from '../../shared/appearance/apply-appearance.ts';
import { I18nProvider } from './i18n-provider.tsx';
import { requireQorApi } from './qor-api.ts';
import { loadInstalledFonts } from './settings/appearance/installed-fonts.ts';
import { showBootFailure } from './shell/boot-failure.ts';
import { foundSlots } from './shell/found-slots.ts';
import { MainWindowRoot } from './shell/main-window-root.tsx';
import { SlotListsContext } from './shell/slot-lists.ts';
import { readStartState } from './shell/start-page.ts';
import { createWindowServices, WindowServicesContext } from './shell/window-services.ts';

const container = document.getElementById('root')!;
/**
 * Gives undefined instead of throwing, so that a failure can still be shown when the missing API
 * is itself the cause.
 */
const findApi = () => {
  try {
    return requireQorApi();
  } catch {
    return undefined;
  }
};

async function start(): Promise<void> {
  // The bridge has drawn the saved look already, except in windows that are opened without one.
  if (!document.documentElement.dataset.scheme) applyAppearance(DEFAULT_APPEARANCE, document);
  const api = requireQorApi();
  // Rendering waits for this, so the first render already has the saved language.
  const startSettings = await readStartState(api);
  const services = createWindowServices({ api, startSettings }, foundSlots.services);
  createRoot(container).render(
    <StrictMode>
      <I18nProvider
        initialLocale={normalizeLocale(startSettings.appearance.language)}
        loadInstalledFonts={loadInstalledFonts}
      >
        <SlotListsContext value={foundSlots}>
          <WindowServicesContext value={services}>
            <MainWindowRoot />
          </WindowServicesContext>
        </SlotListsContext>
      </I18nProvider>
    </StrictMode>,
  );
}

// `start` is async, so a throw from `requireQorApi` arrives here as a rejection too.
start().catch((error: unknown) => showBootFailure(container, error, findApi()));
