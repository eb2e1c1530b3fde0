/*
 * Lists the settings pages twice, as a column of buttons and as a native select, and reports a
 * choice from either through `onOpen`. The open tab comes in from the parent, so the component
 * keeps no state.
 */
import { SETTINGS_TABS, type SettingsTab } from '../../../shared/settings/settings-tabs.ts';
import { useI18n } from '../i18n-provider.tsx';
import { cn } from '../kit/class-names.ts';
import { NativeSelect, NativeSelectOption } from '../kit/form.tsx';
import { Icon } from '../kit/icon.tsx';
import { SETTINGS_TAB_LABELS } from '../sidebar/places/view-labels.ts';
import { SETTINGS_PAGES } from './tabs.ts';

interface SettingsNavProps {
  tab: SettingsTab;
  onOpen: (tab: SettingsTab) => void;
}

/**
 * Worked out once, when the module loads. Only tabs with a page are kept, which is why the `!` at
 * the icon below holds.
 */
const listed = SETTINGS_TABS.filter((tab) => SETTINGS_PAGES[tab]);

/** The pages, as a column beside them, or as one menu above them in a narrow pane. */
export function SettingsNav({ tab, onOpen }: SettingsNavProps) {
  const { t } = useI18n();
  // Both forms are rendered, and a container query at 42rem hides one of them. A select can show
  // only a value that it has an option for, so an open tab without a page is put in front of its
  // options; the column leaves it out.
  return (
    <>
      <nav
        aria-label={t('sidebar.view.settings')}
        className="hidden w-44 shrink-0 flex-col gap-0.5 overflow-y-auto py-4 pl-3 @min-[42rem]:flex"
      >
        {listed.map((name) => (
          <button
            key={name}
            type="button"
            aria-current={name === tab ? 'page' : undefined}
            data-testid={`settings-tab:${name}`}
            onClick={() => onOpen(name)}
            className={cn(
              'focus-inside flex h-8 shrink-0 items-center gap-2 rounded-control px-2 text-left hover:bg-accent/60',
              name === tab ? 'bg-accent font-medium text-foreground' : 'text-muted-foreground',
            )}
          >
            <Icon name={SETTINGS_PAGES[name]!.icon} className={cn(name !== tab && 'text-muted-foreground')} />
            <span className="truncate">{t(SETTINGS_TAB_LABELS[name])}</span>
          </button>
        ))}
      </nav>
      <div className="px-4 pt-2 @min-[42rem]:hidden">
        <NativeSelect
          aria-label={t('sidebar.view.settings')}
          className="w-full"
          value={tab}
          onChange={(event) => onOpen(event.target.value as SettingsTab)}
        >
          {(listed.includes(tab) ? listed : [tab, ...listed]).map((name) => (
            <NativeSelectOption key={name} value={name}>
              {t(SETTINGS_TAB_LABELS[name])}
            </NativeSelectOption>
          ))}
        </NativeSelect>
      </div>
    </>
  );
}
