import type { AppSettings } from '../../../shared/app-settings.ts';
import { activeLlmRouteModel, activeProviderPresetId } from '../../../shared/models/vendor-settings.ts';

/** What a report tells of the settings: choices, never a key, an address, a prompt or a path. */
export function redactedSettings(settings: AppSettings): object {
  const { llm, chat, webSearch, marketplace, updates, telemetry, appearance, system } = settings;
  const presetId = activeProviderPresetId(llm);
  const preset = marketplace.installedProviderPresets.find(({ providerId }) => providerId === presetId);
  const hasBaseUrl = (vendor: string, baseUrl: string | undefined) =>
    Boolean(baseUrl || (vendor === 'openai-compatible' && preset?.baseUrl));
  return {
    llm: {
      provider: llm.provider,
      activeModel: activeLlmRouteModel(llm),
      hasMarketplaceProviderPreset: presetId !== undefined,
      streamSmoothing: llm.streamSmoothing,
      compactionModel: llm.compactionModel,
      compactionModelSelection: withoutRoute(llm.compactionModelSelection),
      fallbackChain: llm.fallbackChain,
      vendors: Object.fromEntries(
        Object.entries(llm.vendors).map(([vendor, { model, baseUrl }]) => [
          vendor,
          { ...(typeof model === 'string' && { model }), hasBaseUrl: hasBaseUrl(vendor, baseUrl) },
        ]),
      ),
    },
    chat: { autoCompact: chat.autoCompact },
    webSearch: { provider: webSearch.provider },
    marketplace: { updateCheckEnabled: marketplace.updateCheckEnabled ?? true },
    privacy: settings.privacy,
    updates: { autoCheckEnabled: updates.autoCheckEnabled },
    telemetry: pick(telemetry, 'enabled', 'crashReportingEnabled', 'telemetryPromptAnswered'),
    audit: settings.audit,
    appearance: pick(appearance, 'mode', 'darkScheme', 'lightScheme', 'language'),
    webView: settings.webView,
    system: pick(
      system,
      'closeBehavior',
      'localApiServer',
      'launchAtStartup',
      'launchMinimized',
      'signalTurnFinished',
      'signalApprovalNeeded',
      'signalTurnFailed',
    ),
    features: settings.features,
    diagnostics: settings.diagnostics,
  };
}

/** The route holds an address. */
const withoutRoute = (selection: AppSettings['llm']['compactionModelSelection']) =>
  selection ? { vendor: selection.vendor, model: selection.model } : null;

const pick = <T extends object, K extends keyof T>(section: T, ...fields: K[]): Pick<T, K> =>
  Object.fromEntries(fields.map((field) => [field, section[field]])) as Pick<T, K>;
