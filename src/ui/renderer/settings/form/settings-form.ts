/*
 * Holds the state of the settings form outside React, as a snapshot that is replaced on each
 * change and announced by an event. Settings come in through `follow`, which fills the fields
 * unless there are unsaved edits. Edits mark the form as dirty and raise a revision. A save sends
 * the fields of all pages in one patch and, if the revision is still the same, takes the answer
 * over through `follow`. Settings must have been followed before a save can do anything.
 */
import { t } from '../../../../i18n/runtime.ts';
import type { AppSettings, AppSettingsPatch } from '../../../../shared/app-settings.ts';
import { Emitter } from '../../../../shared/event.ts';
import {
  activeProviderPresetId,
  getLlmVendorSettings,
  llmRouteModel,
} from '../../../../shared/models/vendor-settings.ts';
import { DEFAULT_LLM_VENDOR, isLLMVendor, type LLMVendor } from '../../../../shared/models/vendors.ts';
import { isProcessingDisplayLevel, type ProcessingDisplayLevel } from '../../../../shared/settings/chat.ts';
import type { SettingsTab } from '../../../../shared/settings/settings-tabs.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import type { QorApi } from '../../qor-api.ts';

/** A row may lack its provider or its model while the user fills it in. */
export interface FallbackRow {
  provider: LLMVendor | '';
  model: string;
}

/** What the chat's provider, web search, the chat and privacy have in common: they are saved together. */
export interface SettingsFields {
  /**
   * Empty only until the first settings arrive, since an unknown provider is then replaced by the
   * default one.
   */
  provider: LLMVendor | '';
  /** Of "openai-compatible" alone. */
  presetId: string;
  model: string;
  baseUrl: string;
  vertexProject: string;
  vertexLocation: string;
  enableThinking: boolean;
  thinkingBudgetTokens: number;
  streamSmoothing: string;
  fallbackChain: readonly FallbackRow[];
  webSearchProvider: string;
  /** What the user types; a stored key is never shown. */
  webApiKey: string;
  autoCompact: boolean;
  processingDisplayLevel: ProcessingDisplayLevel;
  piiRedactEnabled: boolean;
}

export interface SettingsSaveError {
  tab: SettingsTab;
  message: string;
}

export interface SettingsFormSnapshot {
  fields: SettingsFields;
  /** The settings as they were last heard of. */
  settings: AppSettings | undefined;
  dirty: boolean;
  saving: boolean;
  lastSaveError: SettingsSaveError | undefined;
  /**
   * Speaks of the engine in the fields, and is false while the question about it is open.
   */
  webApiKeySet: boolean;
}

type FormApi = Pick<QorApi, 'updateSettings' | 'setWebApiKey' | 'hasWebApiKey'>;

/**
 * Shown until settings arrive. A save is refused for that long, so these values do not overwrite
 * stored ones.
 */
const EMPTY: SettingsFields = {
  provider: '',
  presetId: '',
  model: '',
  baseUrl: '',
  vertexProject: '',
  vertexLocation: '',
  enableThinking: true,
  thinkingBudgetTokens: 0,
  streamSmoothing: 'none',
  fallbackChain: [],
  webSearchProvider: '',
  webApiKey: '',
  autoCompact: true,
  processingDisplayLevel: 'full',
  piiRedactEnabled: false,
};

// One save runs at a time. What the user changes while it runs stays in the form and goes with the next one.
export class SettingsForm {
  readonly #api: FormApi;
  readonly #onSaved: () => void;
  readonly #changed = new Emitter<void>();
  /**
   * Holds a tab at most once: two requests for 'web' during a save leave one entry.
   */
  readonly #queue: { kind: 'tab'; tab: SettingsTab }[] = [];
  #snapshot: SettingsFormSnapshot = {
    fields: EMPTY,
    settings: undefined,
    dirty: false,
    saving: false,
    lastSaveError: undefined,
    webApiKeySet: false,
  };
  #revision = 0;
  /**
   * Set when the user picks a provider and cleared when settings fill the form again; it decides
   * whether a patch may name the provider.
   */
  #providerChosen = false;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): SettingsFormSnapshot => this.#snapshot;

  constructor(api: FormApi, onSaved: () => void) {
    this.#api = api;
    this.#onSaved = onSaved;
  }

  /** Takes over newer settings, unless the user is in the middle of a change. */
  readonly follow = (settings: AppSettings): void => {
    if (this.#snapshot.dirty) {
      // The fields stay as typed, but the newer settings are kept for `discard` and for the fields
      // of a provider chosen later.
      this.#change({ settings });
      return;
    }
    this.hydrateLlmFromSettings(settings);
    const { chat, privacy, webSearch } = settings;
    // Read before the fields are overwritten, to tell whether the engine changes. Asking about the
    // key each time would briefly show a stored key as missing.
    const { webSearchProvider } = this.#snapshot.fields;
    this.#setFields({
      webSearchProvider: webSearch.provider,
      autoCompact: chat.autoCompact,
      processingDisplayLevel: chat.processingDisplayLevel,
      piiRedactEnabled: privacy.piiRedactEnabled,
    });
    if (webSearchProvider !== webSearch.provider) this.#askForWebKey(webSearch.provider);
  };

  readonly hydrateLlmFromSettings = (settings: AppSettings): void => {
    const { llm } = settings;
    this.#providerChosen = false;
    const provider = isLLMVendor(llm.provider) ? llm.provider : DEFAULT_LLM_VENDOR;
    // Must come before the fields are built, because `#vendorFields` reads the vendors from the
    // snapshot and not from the argument.
    this.#change({ settings });
    this.#setFields({
      ...this.#vendorFields(provider, activeProviderPresetId(llm) ?? ''),
      streamSmoothing: llm.streamSmoothing,
      fallbackChain: llm.fallbackChain.map(({ provider: vendor, model }) => ({ provider: vendor, model })),
    });
  };

  readonly edit = (fields: Partial<Omit<SettingsFields, 'provider' | 'presetId' | 'webSearchProvider'>>): void => {
    this.#edited();
    this.#setFields(fields);
  };

  /** The fields of a provider come with it. */
  readonly chooseProvider = (provider: LLMVendor, presetId = ''): void => {
    this.#providerChosen = true;
    this.#edited();
    // The fields come from the last known settings, so unsaved edits to the former provider are
    // dropped; going back to it shows its stored model again.
    this.#setFields(this.#vendorFields(provider, presetId));
  };

  /** A key that was typed for one search engine must not be stored for another. */
  readonly chooseWebSearchProvider = (webSearchProvider: string): void => {
    // Picking the same engine again must neither empty a typed key nor mark the form as dirty.
    if (webSearchProvider === this.#snapshot.fields.webSearchProvider) return;
    this.#edited();
    this.#setFields({ webSearchProvider, webApiKey: '' });
    this.#askForWebKey(webSearchProvider);
  };

  /** Takes over what was saved elsewhere for the provider in the form, so that the form does not bring the old back. */
  readonly adoptRoute = (route: Partial<Pick<SettingsFields, 'baseUrl' | 'vertexProject' | 'vertexLocation'>>): void =>
    this.#setFields(route);

  readonly setWebApiKeySet = (webApiKeySet: boolean): void => this.#change({ webApiKeySet });

  readonly discard = (): void => {
    const { settings } = this.#snapshot;
    // Has to come first: while the form is dirty, `follow` would leave the fields as they are.
    this.#change({ dirty: false });
    if (settings) this.follow(settings);
  };

  /** Answers whether this request saved. One that comes during a save is done after it. */
  readonly saveSettingsTab = async (tab: SettingsTab): Promise<boolean> => {
    if (!this.#snapshot.settings) return false;
    if (this.#snapshot.saving) {
      if (!this.#queue.some((entry) => entry.tab === tab)) this.#queue.push({ kind: 'tab', tab });
      return false;
    }
    // Set before anything is awaited, so a second request in the same moment already finds a save
    // running.
    this.#change({ saving: true });
    try {
      if (tab !== 'permissions') {
        await this.#save();
        // Runs even if newer edits keep the form dirty. An error thrown here counts as a failed
        // save.
        this.#onSaved();
      }
      this.#change({ lastSaveError: undefined });
      return true;
    } catch (error) {
      const message = (error instanceof Error && error.message) || t('useSettingsOrchestration.saveFailed');
      this.#change({ lastSaveError: { tab, message } });
      return false;
    } finally {
      // Must fall before the next request starts, which would otherwise find a save running and
      // put itself back into the queue.
      this.#change({ saving: false });
      const next = this.#queue.shift();
      // Not awaited, so the caller learns only about the save it asked for.
      if (next) void this.saveSettingsTab(next.tab);
    }
  };

  async #save(): Promise<void> {
    // Taken before the key is sent, so that an edit during that request also keeps the form dirty.
    const revision = this.#revision;
    // A refused key throws here, before any setting has been sent.
    await this.#saveWebApiKey();
    const { fields } = this.#snapshot;
    const answer = await this.#api.updateSettings({
      llm: this.#llmPatch(),
      webSearch: { provider: fields.webSearchProvider },
      chat: { autoCompact: fields.autoCompact, processingDisplayLevel: fields.processingDisplayLevel },
      privacy: { piiRedactEnabled: fields.piiRedactEnabled },
    });
    // Settings have no `ok` of their own, so its presence marks a refusal.
    if ('ok' in answer) throw new Error(formatIpcError(answer.error, answer.message));
    // The user has gone on editing. The save counts, but taking the answer over would undo the
    // newer input, so the form stays dirty for the next save.
    if (revision !== this.#revision) return;
    if (!isProcessingDisplayLevel(answer.chat?.processingDisplayLevel)) {
      throw new Error('Settings update returned an invalid processing display level.');
    }
    // Only a form that is no longer dirty lets `follow` fill the fields from the answer.
    this.#change({ dirty: false });
    this.follow(answer);
  }

  async #saveWebApiKey(): Promise<void> {
    const { webApiKey, webSearchProvider } = this.#snapshot.fields;
    // An empty field means that no new key was typed; a stored one is left alone.
    if (webApiKey.trim() === '') return;
    const answer = await this.#api.setWebApiKey(webSearchProvider, webApiKey.trim());
    if (!answer.ok) throw new Error(formatIpcError(answer.error, answer.message));
    // Read afresh, as the user may have switched engines or typed on during the request. If 'k1'
    // was sent and the field now holds 'k12', the field is kept.
    const now = this.#snapshot.fields;
    if (now.webSearchProvider !== webSearchProvider) return;
    this.#change({ webApiKeySet: true });
    if (now.webApiKey === webApiKey) this.#setFields({ webApiKey: '' });
  }

  #llmPatch(): NonNullable<AppSettingsPatch['llm']> {
    const { fields, settings } = this.#snapshot;
    const { provider, presetId } = fields;
    const model = fields.model.trim();
    // The notice about a provider that is gone would end with any choice: only the user makes one.
    const namesProvider = provider !== '' && (this.#providerChosen || !settings?.llm.retiredProvider);
    // A fallback row without a provider or a model is left out. For the preset 'acme' the model '
    // m1 ' is sent as `presetModels: { acme: 'm1' }`; without a preset it is sent as `model:
    // 'm1'`.
    return {
      ...(namesProvider && { provider }),
      marketplaceProviderPresetId: provider === 'openai-compatible' ? presetId : '',
      streamSmoothing: fields.streamSmoothing,
      fallbackChain: fields.fallbackChain.flatMap((row) =>
        row.provider && row.model ? [{ provider: row.provider, model: row.model }] : [],
      ),
      ...(provider !== '' && {
        vendors: {
          [provider]: {
            ...(provider === 'openai-compatible' && presetId ? { presetModels: { [presetId]: model } } : { model }),
            // Emptied fields are sent as well: left out, the old address would stay in use.
            baseUrl: fields.baseUrl.trim(),
            ...(provider === 'vertex-ai' && {
              vertexProject: fields.vertexProject.trim(),
              vertexLocation: fields.vertexLocation.trim(),
            }),
            enableThinking: fields.enableThinking,
            thinkingBudgetTokens: fields.thinkingBudgetTokens,
          },
        },
      }),
    };
  }

  #vendorFields(provider: LLMVendor, presetId: string): Partial<SettingsFields> {
    const block = getLlmVendorSettings(this.#snapshot.settings?.llm.vendors, provider);
    return {
      provider,
      presetId,
      model: llmRouteModel(block, presetId),
      baseUrl: block.baseUrl ?? '',
      vertexProject: block.vertexProject ?? '',
      vertexLocation: block.vertexLocation ?? '',
      enableThinking: block.enableThinking,
      thinkingBudgetTokens: block.thinkingBudgetTokens,
    };
  }

  #askForWebKey(engine: string): void {
    this.#change({ webApiKeySet: false });
    this.#api.hasWebApiKey(engine).then(
      (answer) => {
        // An answer about an engine that the user has since left must not mark the present one as
        // having a key.
        const isCurrent = this.#snapshot.fields.webSearchProvider === engine;
        if (isCurrent && answer === true) this.#change({ webApiKeySet: true });
      },
      (error: unknown) => console.warn('[qor] whether a search key is stored is not known:', error),
    );
  }

  #edited(): void {
    this.#revision += 1;
    this.#change({ dirty: true });
  }

  #setFields(fields: Partial<SettingsFields>): void {
    // Does not count as an edit by itself: following settings or adopting a route leaves `dirty`
    // and the revision alone.
    this.#change({ fields: { ...this.#snapshot.fields, ...fields } });
  }

  #change(change: Partial<SettingsFormSnapshot>): void {
    // A new object each time, because `useSyncExternalStore` compares snapshots by identity. It is
    // in place before the event fires, so listeners read the new state.
    this.#snapshot = { ...this.#snapshot, ...change };
    this.#changed.fire();
  }
}
