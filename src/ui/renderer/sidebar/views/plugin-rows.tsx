/*
 * Fills the plugin menu from a single snapshot of the plugin views service. Plugins with views get
 * a row for each view, and those that failed or are disabled get a row that leads to their
 * settings. ViewButtons reads the same hook to learn whether there is anything to list, so the
 * group and its menu agree. Choosing a row navigates first and then calls close.
 */
import { useSyncExternalStore } from 'react';
import { pluginViewLabel } from '../../../../shared/plugin-view-label.ts';
import { pluginViewKeyFor } from '../../../../shared/view-key.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { chooseSettingsTab } from '../places/settings-tab.ts';
import { PluginIconView } from './plugin-icon-view.tsx';
import { SidebarViewButton } from './view-button.tsx';
import { useViewHandlers } from './view-handlers.ts';

/** What a card tells of a plugin whose views are not there. */
interface PluginCard {
  id: string;
  name?: string;
  icon?: string;
  iconText?: string;
  loadStatus?: string;
}

/**
 * Only the load states failed and disabled make a card count here. A plugin that is loaded but has
 * no views yields no row and leaves isEmpty true if nothing else is there.
 */
export function usePluginRows() {
  const plugins = useWindowService('pluginViews');
  const { views, cards, authStatuses } = useSyncExternalStore(plugins.subscribe, plugins.getSnapshot);
  const inState = (state: string) => (cards as readonly PluginCard[]).filter(({ loadStatus }) => loadStatus === state);
  const [broken, inactive] = [inState('failed'), inState('disabled')];
  return { views, broken, inactive, authStatuses, isEmpty: views.length + broken.length + inactive.length === 0 };
}

// The menu of plugins: their views, then those that cannot show any.
export function PluginRows({ activeView, close }: { activeView: string; close: () => void }) {
  const { t, locale } = useI18n();
  const handlersFor = useViewHandlers();
  const { views, broken, inactive, authStatuses } = usePluginRows();
  return (
    <>
      {views.map((view) => {
        // The one key serves as React key, as navigation target and for the comparison with the
        // active view.
        const viewKey = pluginViewKeyFor(view);
        return (
          <SidebarViewButton
            key={viewKey}
            role="menuitem"
            tone="menu"
            viewKey={viewKey}
            label={pluginViewLabel(view, locale)}
            icon={<PluginIconView {...view} />}
            active={viewKey === activeView}
            trailing={authStatuses.get(view.pluginId)?.kind === 'unauthed' && <SignInDot />}
            {...handlersFor(viewKey, { after: close })}
          />
        );
      })}
      {broken.map((card) => (
        <UnavailablePlugin key={card.id} card={card} state="Doctor" close={close} />
      ))}
      {inactive.map((card) => (
        <UnavailablePlugin key={card.id} card={card} state="Inactive" close={close} />
      ))}
    </>
  );

  function SignInDot() {
    const label = t('sidebar.authRequiredAriaLabel');
    return <span role="img" aria-label={label} title={label} className="size-2 shrink-0 rounded-full bg-info" />;
  }
}

/**
 * Translation keys by row state: Doctor is used for failed plugins, Inactive for disabled ones.
 */
const texts = {
  Doctor: {
    title: 'sidebar.pluginDoctorRequiredTitle',
    badge: 'sidebar.pluginDoctorBadge',
    ariaLabel: 'sidebar.pluginDoctorRequiredAriaLabel',
  },
  Inactive: {
    title: 'sidebar.pluginInactiveTitle',
    badge: 'sidebar.pluginInactiveBadge',
    ariaLabel: 'sidebar.pluginInactiveAriaLabel',
  },
} as const;

/**
 * Stands in for a plugin that has no view to open. The state picks the texts and the colour, and
 * the click goes to the settings.
 */
function UnavailablePlugin({ card, state, close }: { card: PluginCard; state: keyof typeof texts; close: () => void }) {
  const { t } = useI18n();
  const handlersFor = useViewHandlers();
  const api = useWindowService('api');
  // With || an empty name falls back to the id as well, which ?? would not do.
  const label = card.name || card.id;
  const title = t(texts[state].title, { label });
  const tint = state === 'Doctor' ? 'text-destructive' : 'text-muted-foreground';
  // With newPane false, a click with Alt held opens the settings in place like a plain one.
  // onAuxClick is not taken over, so the middle button does nothing on this row.
  const { onClick } = handlersFor('settings', { after: close, newPane: false });
  return (
    <SidebarViewButton
      role="menuitem"
      tone="menu"
      label={label}
      title={title}
      tooltip={title}
      icon={<PluginIconView {...card} className={tint} />}
      iconBadge={<Icon name="warning" className={cn('absolute -right-1 -bottom-1 size-2.5!', tint)} />}
      trailing={
        <span
          aria-label={t(texts[state].ariaLabel, { label })}
          className="shrink-0 rounded-code border border-border px-1 text-tiny"
        >
          {t(texts[state].badge)}
        </span>
      }
      onClick={(event) => {
        // The tab is chosen before onClick navigates to the settings and closes the menu.
        chooseSettingsTab(api, 'plugin-config');
        onClick(event);
      }}
    />
  );
}
