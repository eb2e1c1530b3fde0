/*
 * Starts the dock page and gives it a card maker that renders each card with React, inside the
 * locale it is drawn with.
 */
import '../renderer/theme/theme.css';
import { createRoot } from 'react-dom/client';
import type { DockGlobals } from '../../bridge/floating-dock-surface.ts';
import { I18nContextProvider } from '../renderer/i18n-provider.tsx';
import { DockCard } from './dock-card.tsx';
import { refuseDockLocaleChange } from './dock-language.ts';
import { DockPage } from './dock-page.ts';

const { qorDock } = globalThis as unknown as DockGlobals;

new DockPage(qorDock, document, (place) => {
  // One root per place: each draw renders into it again, so React can keep the card's state until
  // remove unmounts it.
  const root = createRoot(place);
  return {
    draw: (card, { locale, appearance }) =>
      root.render(
        <I18nContextProvider locale={locale} setLocale={refuseDockLocaleChange}>
          <DockCard {...card} appearance={appearance} readAuthStatus={qorDock.readAuthStatus} />
        </I18nContextProvider>,
      ),
    remove: () => root.unmount(),
  };
});
