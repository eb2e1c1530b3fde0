/*
 * Builds the general page out of counts for the workspace, settings of the application itself and
 * the control for hidden notices. The counts are only shown, and each card leads to the tab where
 * its things are managed. The system settings are read and saved through the shared section hook,
 * and each control sends a patch with just its own field. The sections load independently and
 * share no state on this page.
 */
import { useId } from 'react';
import type { SettingsTab } from '../../../../shared/settings/settings-tabs.ts';
import { CLOSE_BEHAVIORS } from '../../../../shared/settings/system.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { cn } from '../../kit/class-names.ts';
import { Switch } from '../../kit/form.tsx';
import { Icon, type IconName } from '../../kit/icon.tsx';
import { ShowHiddenNoticesControl } from '../../notices/settings-notices.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { ErrorLine } from '../blocks/error-line.tsx';
import { SettingsPageHeader } from '../blocks/page.tsx';
import { RadioButtons } from '../blocks/radio-buttons.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { useSectionSettings } from '../blocks/use-section-settings.ts';
import { useSettingsPage } from '../settings-page.ts';
import { useWorkspaceStats, type WorkspaceStats } from './workspace-stats.ts';

export default function GeneralTab() {
  const { t } = useI18n();
  return (
    <>
      <SettingsPageHeader title={t('generalTab.pageTitle')} />
      <WorkspaceSection />
      <SystemSection />
      <SettingsSection anchor="general-notices" title={t('generalTab.noticesTitle')}>
        <ShowHiddenNoticesControl />
      </SettingsSection>
    </>
  );
}

/**
 * Limits the cards to counts, since the stats also hold the time of the last sync and the state of
 * the marketplace.
 */
type Count = 'pluginCount' | 'toolCount' | 'agentCount' | 'skillCount' | 'roleCount';
/**
 * The order here is the order on the page. Plugins and tools lead to the same tab, as do agents
 * and skills, so the count and not the tab serves as the React key. The labels are kept as keys
 * and translated while drawing, so they follow a change of language.
 */
const CARDS: readonly { count: Count; labelKey: string; icon: IconName; tab: SettingsTab }[] = [
  { count: 'pluginCount', labelKey: 'generalTab.statPlugins', icon: 'plugin', tab: 'plugin-config' },
  { count: 'toolCount', labelKey: 'generalTab.statTools', icon: 'tool', tab: 'plugin-config' },
  { count: 'agentCount', labelKey: 'generalTab.statAgents', icon: 'agents', tab: 'marketplace' },
  { count: 'skillCount', labelKey: 'generalTab.statSkills', icon: 'sparkles', tab: 'marketplace' },
  { count: 'roleCount', labelKey: 'generalTab.statRoles', icon: 'agent', tab: 'roles' },
];

function WorkspaceSection() {
  const { t, locale } = useI18n();
  const { openTab } = useSettingsPage();
  const { stats, loading, refresh } = useWorkspaceStats(useWindowService('api'));
  const { lastSyncedAt, marketplace } = stats;
  // A missing time passes through as a falsy value and ends up as the text for "not yet synced".
  // Otherwise only hours and minutes are shown, in the manner of the chosen language: 14:05 in
  // German, 2:05 PM in American English.
  const time = lastSyncedAt && new Date(lastSyncedAt).toLocaleTimeString(locale, { timeStyle: 'short' });
  // While loading, every card is there with a dash, so the grid does not start out empty.
  // Afterwards a card stays only if its count is defined, and 0 is defined: with 3 plugins, 0
  // tools and nothing else known, two cards remain, showing 3 and 0.
  return (
    <SettingsSection
      anchor="usage-workspace"
      title={t('generalTab.workspaceTitle')}
      description={t('generalTab.workspaceDescription')}
      actions={
        <>
          <span className="text-meta text-muted-foreground">
            {time ? t('generalTab.lastSynced', { time }) : t('generalTab.notYetSynced')}
          </span>
          <Button
            variant="ghost"
            className="size-8! px-0!"
            aria-label={t('generalTab.refreshStatsAriaLabel')}
            title={t('generalTab.refreshStatsAriaLabel')}
            disabled={loading}
            onClick={refresh}
          >
            <Icon name="refresh" />
          </Button>
        </>
      }
    >
      <div className="grid grid-cols-2 gap-2 @min-[28rem]:grid-cols-3">
        {/* A part of the application that does not answer at all has nothing to be counted. */}
        {CARDS.filter(({ count }) => loading || stats[count] !== undefined).map(({ count, labelKey, icon, tab }) => (
          <button
            key={count}
            type="button"
            onClick={() => openTab(tab)}
            className="flex items-center gap-2 rounded-card border border-border-subtle bg-card px-3 py-2.5 text-left hover:bg-accent/60"
          >
            <Icon name={icon} className="text-muted-foreground" />
            <span className="min-w-0 flex-1 truncate">{t(labelKey)}</span>
            <span className="font-semibold tabular-nums">{loading ? '–' : stats[count]}</span>
          </button>
        ))}
      </div>
      {marketplace && <MarketplaceButton {...marketplace} onOpen={() => openTab('marketplace')} />}
    </SettingsSection>
  );
}

/**
 * Takes the state of the marketplace as spread props; the section draws it only when the stats
 * contain that state.
 */
function MarketplaceButton({
  configured,
  online,
  onOpen,
}: NonNullable<WorkspaceStats['marketplace']> & { onOpen: () => void }) {
  const { t } = useI18n();
  // Being configured is looked at first, so `online` has no effect without it: not configured but
  // online still gives the muted dot and "not connected". Configured and not online gives the
  // destructive colour.
  const [dot, text] = !configured
    ? ['bg-muted-foreground', t('generalTab.marketplaceNotConnected')]
    : online
      ? ['bg-success', t('generalTab.marketplaceOnline')]
      : ['bg-destructive', t('generalTab.marketplaceNoResponse')];
  // The hint under the label depends on `configured` alone, so a marketplace that does not answer
  // keeps its connected hint and differs in the text at the end. The dot is hidden from screen
  // readers because that text says the same.
  return (
    <button
      type="button"
      onClick={onOpen}
      className="flex items-center gap-3 rounded-card border border-border-subtle bg-card px-3 py-2.5 text-left hover:bg-accent/60"
    >
      <Icon name="store" className="text-muted-foreground" />
      <span className="min-w-0 flex-1">
        {t('generalTab.marketplaceLabel')}
        <span className="block text-meta text-muted-foreground">
          {configured ? t('generalTab.marketplaceConnectedHint') : t('generalTab.marketplaceNotConfigured')}
        </span>
      </span>
      <span aria-hidden="true" className={cn('size-1.5 rounded-full', dot)} />
      {text}
    </button>
  );
}

/** What the application does beside its window. */
function SystemSection() {
  const { t } = useI18n();
  // Both switches derive their ids from this one. The second adds a suffix, as a shared id would
  // tie its label to the wrong switch.
  const id = useId();
  // Undefined as long as there are no settings: no close behaviour is selected then, and the
  // startup switch stands at off. As the controls share this hook, they are disabled together and
  // a failed save of any of them shows the same line.
  const { value: system, disabled, failed, save } = useSectionSettings((settings) => settings.system);
  // The switch for starting minimized exists only while launching at startup is on. Turning that
  // off hides it without sending a value for it, since the patch names `launchAtStartup` alone.
  return (
    <SettingsSection anchor="general-system" title={t('generalTab.systemTitle')}>
      <SettingRow label={t('generalTab.closeBehavior')}>
        <RadioButtons
          label={t('generalTab.closeBehavior')}
          disabled={disabled}
          value={system?.closeBehavior}
          onChange={(closeBehavior) => void save({ system: { closeBehavior } })}
          options={CLOSE_BEHAVIORS.map((value) => ({ value, label: t(`generalTab.closeBehavior.${value}`) }))}
        />
      </SettingRow>
      <SettingRow label={t('generalTab.launchAtStartup')} htmlFor={id}>
        <Switch
          id={id}
          disabled={disabled}
          checked={system?.launchAtStartup ?? false}
          onCheckedChange={(launchAtStartup) => void save({ system: { launchAtStartup } })}
        />
      </SettingRow>
      {system?.launchAtStartup && (
        <SettingRow label={t('generalTab.launchMinimized')} htmlFor={`${id}-minimized`}>
          <Switch
            id={`${id}-minimized`}
            disabled={disabled}
            checked={system.launchMinimized}
            onCheckedChange={(launchMinimized) => void save({ system: { launchMinimized } })}
          />
        </SettingRow>
      )}
      {failed && <ErrorLine>{t('generalTab.saveFailed')}</ErrorLine>}
    </SettingsSection>
  );
}
