/*
 * Renders one settings page for a test, over a fake host that keeps the settings in a variable. An
 * update is recorded in `saved`, merged into that variable and announced to the page, much like a
 * round trip through a real host. What the page passes to `notify`, `notifySaved` or `openTab`
 * ends up in `notices`. Answers given by the test replace the default ones of the same name.
 */
import { act, render } from '@testing-library/react';
import { type ComponentType, useState } from 'react';
import { type FakeAnswers, installFakeHost } from '../../../../test/fake-host.ts';
import { type AppSettings, type AppSettingsPatch, DEFAULT_SETTINGS } from '../../../shared/app-settings.ts';
import { requireQorApi } from '../qor-api.ts';
import { PaneContext } from '../shell/panes/pane-context.ts';
import { type WindowServices, WindowServicesContext } from '../shell/window-services.ts';
import { useSettingsOrchestration } from './form/use-settings-orchestration.ts';
import { SettingsPageContext } from './settings-page.ts';

interface PageOptions {
  answers?: FakeAnswers;
  settings?: AppSettingsPatch;
  services?: Partial<WindowServices>;
}

/**
 * Merges section by section into fresh objects, so the defaults stay untouched. A patch with one
 * field of `workBoard` keeps the other fields of that section, but an object nested deeper is
 * replaced whole.
 */
const merge = (settings: AppSettings, patch: AppSettingsPatch): AppSettings => ({
  ...settings,
  ...Object.fromEntries(
    Object.entries(patch).map(([name, section]) => [
      name,
      Object.assign({}, settings[name as keyof AppSettings], section),
    ]),
  ),
});

/** One page of the settings, over settings that take what is written to them. */
export async function renderPage(View: ComponentType, { answers, settings: given = {}, services }: PageOptions = {}) {
  let settings = merge(DEFAULT_SETTINGS, given);
  const saved: AppSettingsPatch[] = [];
  const notices: unknown[] = [];
  const host = installFakeHost({
    'qor:settings:get': () => settings,
    'qor:settings:update': (patch) => {
      saved.push(patch);
      settings = merge(settings, patch);
      host.fire('qor:settings:updated', settings);
      return settings;
    },
    'qor:settings:env-forced': () => [],
    'qor:settings:has-api-key': () => false,
    'qor:settings:has-web-api-key': () => false,
    'qor:settings:subscription:status': () => ({ ok: false, error: 'subscription-runtime-not-configured' }),
    ...answers,
  });
  const window = { api: requireQorApi(), startSettings: settings, ...services };
  const Page = () => {
    const [notify] = useState(() => (notice?: unknown) => void notices.push(notice));
    const form = useSettingsOrchestration(window.api, notify);
    return (
      <SettingsPageContext value={{ form, notify, notifySaved: notify, openTab: notify }}>
        <View />
      </SettingsPageContext>
    );
  };
  // The async `act` lets the first answers and the renders they cause settle before the test
  // looks.
  await act(async () => {
    render(
      <WindowServicesContext value={window}>
        <PaneContext value={{ paneId: 'main', focused: true, tile: null, panel: null }}>
          <Page />
        </PaneContext>
      </WindowServicesContext>,
    );
  });
  // Changes the settings from outside the page, so nothing is added to `saved`.
  const announce = (patch: AppSettingsPatch) =>
    act(async () => {
      settings = merge(settings, patch);
      host.fire('qor:settings:updated', settings);
    });
  // `settings` is a function because the variable is replaced with each merge.
  return { host, saved, notices, announce, settings: () => settings };
}
