/*
 * Stores, deletes and looks up the keys of model vendors, provider presets and web engines. A
 * request first turns the vendor or engine into the name of a secret; undefined means that there
 * is no such name, and nothing is written. Then store or remove does the work and turns coded
 * errors into answers. A changed vendor key also starts the settings effects, a web key does not.
 * Windows can ask whether a key is there, but no handler here hands one back.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { IpcResult } from '../../../contract/ipc-result.ts';
import { PRESET_VENDOR_PREFIX } from '../../../contract/types/settings.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { hasControlChars } from '../../../shared/display-safe-text.ts';
import { providerPresetSecretKey } from '../../../shared/models/provider-preset.ts';
import { activeProviderPresetId } from '../../../shared/models/vendor-settings.ts';
import { isLLMVendor, llmVendorSecretKey } from '../../../shared/models/vendors.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import type { Ipc } from '../handle.ts';
import { providerHasCredentials, resolveActiveChatRuntime } from './chat-runtime.ts';
import type { SettingsEffects } from './settings-effects.ts';

const MAX_KEY_CHARS = 16_384;

/** The name under which a vendor's key is kept; nothing for one that nobody knows. */
export function apiKeySecretName(settingsService: Pick<SettingsService, 'get'>, vendor?: unknown): string | undefined {
  const llm = settingsService.get('llm');
  const activePreset = activeProviderPresetId(llm);
  // Without a vendor the active preset goes before the plain provider. It gets the prefix here so
  // that it takes the same way as a named preset, including the check below that it is installed.
  const named = vendor ?? (activePreset ? PRESET_VENDOR_PREFIX + activePreset : llm.provider);
  if (typeof named !== 'string') return undefined;
  if (!named.startsWith(PRESET_VENDOR_PREFIX)) return isLLMVendor(named) ? llmVendorSecretKey(named) : undefined;
  const presetId = named.slice(PRESET_VENDOR_PREFIX.length);
  const isInstalled = settingsService
    .get('marketplace')
    .installedProviderPresets.some(({ providerId }) => providerId === presetId);
  return isInstalled ? providerPresetSecretKey(presetId) : undefined;
}

/**
 * The engine becomes part of the secret's name, so it is held to 1 to 64 characters, beginning
 * with a lowercase letter. 'abc' gives 'web.apiKey.abc'; 'Abc' and 'a.b' give undefined.
 */
const webKeySecretName = (engine: unknown): string | undefined =>
  typeof engine === 'string' && /^[a-z][a-z0-9-]{0,63}$/.test(engine) ? `web.apiKey.${engine}` : undefined;

/** A key goes into a header: what no header takes is a slip of the clipboard. */
function keyOf(value: unknown): string | undefined {
  // Trimming comes first, so blanks and line ends around a pasted key do no harm and do not count
  // towards the length. A control character left inside refuses the key.
  const key = typeof value === 'string' ? value.trim() : '';
  return key !== '' && key.length <= MAX_KEY_CHARS && !hasControlChars(key) ? key : undefined;
}

export function registerKeyRequests(
  { handle, settingsService }: Pick<Ipc, 'handle'> & { readonly settingsService: SettingsService },
  effects: SettingsEffects,
): void {
  const { settings } = CHANNELS;

  const store = async (name: string | undefined, value: unknown): Promise<IpcResult> => {
    const key = keyOf(value);
    // When both name and key are bad, the provider is what the answer names.
    if (!name) return { ok: false, error: 'invalid-provider' };
    if (!key) return { ok: false, error: 'invalid-api-key' };
    return answered(() => settingsService.setSecret(name, key));
  };
  const remove = async (name: string | undefined): Promise<IpcResult> =>
    name ? answered(() => settingsService.deleteSecret(name)) : { ok: false, error: 'invalid-provider' };

  handle(settings.setApiKey, {}, async (_sender, vendor, key) => {
    // A missing vendor must not reach apiKeySecretName, which would then pick the active provider:
    // a write has to say whose key it means.
    const answer = await store(vendor ? apiKeySecretName(settingsService, vendor) : undefined, key);
    // A refused or failed write changed no key, so the effects run only after success. They are
    // awaited, and the window gets its answer afterwards.
    if (answer.ok) await effects.keysChanged();
    return answer;
  });
  handle(settings.deleteApiKey, {}, async (_sender, vendor) => {
    // As with storing, a missing vendor is refused, so the active provider's key is not deleted by
    // default.
    const answer = await remove(vendor ? apiKeySecretName(settingsService, vendor) : undefined);
    if (answer.ok) await effects.keysChanged();
    return answer;
  });
  handle(settings.hasApiKey, {}, async (_sender, vendor) => {
    if (vendor !== undefined) return hasKey(apiKeySecretName(settingsService, vendor));
    // "Is there anything to talk to?": a server of the user's own and a plan need no key.
    const llm = settingsService.get('llm');
    const runtime = resolveActiveChatRuntime(llm, await providerHasCredentials(settingsService));
    // A missing model still counts as yes, since the resolver gives that reason only after
    // credentials were found.
    return runtime.kind !== 'none' || runtime.reason === 'no-model-selected';
  });

  handle(settings.setWebApiKey, {}, (_sender, engine, key) => store(webKeySecretName(engine), key));
  handle(settings.deleteWebApiKey, {}, (_sender, engine) => remove(webKeySecretName(engine)));
  handle(settings.hasWebApiKey, {}, (_sender, engine) => hasKey(webKeySecretName(engine)));

  async function hasKey(name: string | undefined): Promise<boolean> {
    return name !== undefined && settingsService.hasStoredSecret(name);
  }
}

async function answered(work: () => Promise<void>): Promise<IpcResult> {
  try {
    await work();
    return { ok: true };
  } catch (error) {
    // A coded error has a code that a window can be given. Others go on and make the request
    // itself fail.
    if (error instanceof CodedError) return { ok: false, error: error.code, message: error.message };
    throw error;
  }
}
