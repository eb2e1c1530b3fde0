/*
 * Takes a window's change of the settings from its check to the answer. The change is refused or
 * patched in, awaited until saved, followed by the reviewer and the startup services, and
 * announced to the windows. Conversations are refreshed before the save ends, and once more if the
 * save or the reviewer fails. The order matters: the startup settings are noted before the patch,
 * the models right after it, and both are compared later.
 */
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import type { AppSettings, AppSettingsPatch } from '../../../shared/app-settings.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { parseMainLayout } from '../../../shared/main-layout.ts';
import type { BrowserTabAuthority } from '../../browser/contracts.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import { appWindowOf } from '../../windows/app-windows.ts';
import type { MessageSender, MessageWindow } from '../messages.ts';
import { refuseSettingsChange } from './refuse-change.ts';
import type { SettingsEffects } from './settings-effects.ts';

export interface UpdateNeeds {
  readonly settingsService: SettingsService;
  readonly getMainWindow: () => MessageWindow | undefined;
  readonly browserTabAuthority?: Pick<BrowserTabAuthority, 'prepareLayoutBindings' | 'trackBindingWrite'>;
}

interface UpdateLinks {
  readonly effects: SettingsEffects;
  readonly marketplaceSettingsChanged: () => void;
  readonly recordRefusedRuntimeChange: () => void;
}

const refuse = (error: string): IpcFailure => ({ ok: false, error });

/** The gate through which windows write settings. A change holds at once, is then saved, and then everything follows it. */
export async function updateSettings(
  { settingsService, getMainWindow, browserTabAuthority }: UpdateNeeds,
  { effects, marketplaceSettingsChanged, recordRefusedRuntimeChange }: UpdateLinks,
  sender: MessageSender,
  change: AppSettingsPatch,
): Promise<AppSettings | IpcFailure> {
  const refusal = refuseSettingsChange(change, { shortcuts: settingsService.get('shortcuts') });
  if (refusal?.error === 'active-chat-runtime-requires-subscription-selection') recordRefusedRuntimeChange();
  if (refusal) return refusal;

  // settle compares this with the state after the save, so it has to be read before the patch.
  const startupBefore = effects.startupSettings();
  let patch = change;
  let hasLayout = false;
  if (change.system?.mainLayout !== undefined) {
    const window = getMainWindow();
    // Without a main window a layout is refused too, whoever sends it.
    if (!window || window.contents.id !== sender.contents.id) return refuse('bad-request');
    const parsed = parseMainLayout(change.system.mainLayout);
    if (!parsed.ok) return refuse('invalid-input');
    const windowId = appWindowOf(sender.contents.id)?.id;
    // Without a window id, an authority or prepared bindings, the parsed layout is stored as it
    // is.
    const mainLayout =
      (windowId && browserTabAuthority?.prepareLayoutBindings(windowId, parsed.layout)) || parsed.layout;
    patch = { ...change, system: { ...change.system, mainLayout } };
    hasLayout = true;
  }

  const saved = settingsService.patch(patch);
  // Read before anything is awaited: goBack undoes the change only while the settings still equal
  // this copy. Read later, it could hold another window's choice, which would then be undone.
  const llm = settingsService.get('llm');
  if (hasLayout) browserTabAuthority?.trackBindingWrite(saved);
  // The marketplace counts because the reviewer's route also depends on the installed provider
  // presets.
  const isAboutModels = change.llm !== undefined || change.marketplace !== undefined;
  if (isAboutModels) effects.refreshConversations(); // a message that is sent right after a choice goes to the chosen model
  try {
    await saved;
  } catch (error) {
    effects.refreshConversations(); // everybody is back at what the disk has
    effects.announce();
    throw error;
  }

  const failure = isAboutModels ? await followWithReviewer(effects, llm) : undefined;
  // Runs even if the reviewer failed, since the rollback restores the models alone and other
  // sections of the same change stay saved.
  await effects.settle(startupBefore);
  if (Object.hasOwn(change, 'marketplace')) marketplaceSettingsChanged();
  effects.announce();
  return failure ?? settingsService.getAll();
}

async function followWithReviewer(effects: SettingsEffects, llm: AppSettings['llm']): Promise<IpcFailure | undefined> {
  const { reviewer } = effects;
  try {
    await reviewer.follow();
    return undefined;
  } catch (error) {
    let message = errorMessageOf(error);
    try {
      if (await reviewer.goBack(llm)) {
        effects.refreshConversations();
        // follow() would build nothing here, because the restored route equals the one last
        // followed; the failed build needs an explicit new one.
        await reviewer.rewire().catch(() => {}); // the failure above is what is told
      }
    } catch (rollbackError) {
      message += `; rollback failed: ${errorMessageOf(rollbackError)}`;
    }
    return { ok: false, error: 'reviewer-rewire-failed', message };
  }
}
