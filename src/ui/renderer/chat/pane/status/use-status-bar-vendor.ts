/*
 * Collects what the status row shows about the model and about permissions. Settings start from
 * the window's startSettings and are replaced through a listener; the chat model and the text line
 * are both worked out from settings.llm. The permission mode and the count of recent denials live
 * in state of their own, filled by a first query and by announcements. The pure functions at the
 * end turn settings into a line such as "Azure · some-model", with the same separator that modelOf
 * splits on.
 */
import { useEffect, useMemo, useState } from 'react';
import type { QorNamespace } from '../../../../../bridge/globals.ts';
import { PERMISSION_MODES, type PermissionMode } from '../../../../../contract/types/permissions.ts';
import type { Translate } from '../../../../../i18n/runtime.ts';
import type { LlmSettings } from '../../../../../shared/models/llm-settings.ts';
import { isLLMVendor, llmVendorLabel } from '../../../../../shared/models/vendors.ts';
import { subscriptionRuntimeDescriptor } from '../../../../../shared/subscription-runtime-descriptors.ts';
import { useSettingsListener } from '../../../hooks/use-settings-listener.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import type { QorApi } from '../../../qor-api.ts';
import { useWindowService } from '../../../shell/window-services.ts';
import { lacksProvider, useActiveChatModel } from './active-chat-model.ts';
import { permissionApi } from './permission-api.ts';
import { useSandboxCapability } from './sandbox-capability.ts';

export type ShownPermissionMode = PermissionMode | 'unknown';

export type StatusData = ReturnType<typeof useStatusBarVendor>;

/** What the row under the composer says of the model and of what agents may do. */
export function useStatusBarVendor(api: Pick<QorApi, 'getSettings' | 'onSettingsUpdated' | 'hasApiKey'>) {
  const { t } = useI18n();
  const permissions = permissionApi();
  const [settings, setSettings] = useState(useWindowService('startSettings'));
  useSettingsListener(api, setSettings);
  const activeChatModel = useActiveChatModel(api, settings.llm);
  const billingRoute = activeChatModel?.kind === 'subscription' ? activeChatModel : undefined;
  const sandbox = useSandboxCapability(permissions, api.onSettingsUpdated);
  return {
    settings,
    vendorModel: useMemo(
      () => (lacksProvider(activeChatModel) ? '' : vendorModelLine(settings.llm, t)),
      [activeChatModel, settings, t],
    ),
    activeChatModel,
    billingRoute,
    ...usePermissionState(permissions),
    sandboxCapability: sandbox.capability,
    sandboxStatusQueryFailed: sandbox.statusQueryFailed,
    refreshSandboxStatus: sandbox.refresh,
  };
}

/**
 * Without a permission bridge the effect does nothing, so the mode stays 'unknown' and the count
 * stays 0.
 */
function usePermissionState(permissions: QorNamespace['permission'] | undefined) {
  const [permissionMode, setMode] = useState<ShownPermissionMode>('unknown');
  const [pendingApprovals, setPending] = useState(0);
  useEffect(() => {
    if (!permissions) return undefined;
    let wanted = { mode: true, list: true }; // what is announced meanwhile is newer than an answer
    // Subscribing comes before asking, so a change that happens while a query is under way is not
    // missed.
    const stops = [
      permissions.onModeChanged((mode) => {
        // The two flags are separate: an announced mode discards only the pending answer about the
        // mode, and the list may still fill in the count.
        wanted = { ...wanted, mode: false };
        setMode(permissionModeOf(mode));
      }),
      permissions.onRecentlyDeniedChanged(({ total }) => {
        wanted = { ...wanted, list: false };
        setPending(total);
      }),
    ];
    // The answer may be the bare mode or an object that holds it. A failed query shows 'unknown'
    // unless an announcement came first.
    permissions.getMode().then(
      (answer) => wanted.mode && setMode(permissionModeOf(typeof answer === 'string' ? answer : answer.mode)),
      () => wanted.mode && setMode('unknown'),
    );
    permissions.recentlyDeniedList().then(
      (answer) => wanted.list && setPending(answer.ok ? answer.entries.length : 0),
      () => wanted.list && setPending(0),
    );
    return () => {
      // An answer that arrives after the cleanup finds both flags false and sets no state.
      wanted = { mode: false, list: false };
      for (const stop of stops) stop();
    };
  }, [permissions]);
  return { permissionMode, pendingApprovals };
}

/**
 * A mode that is not in PERMISSION_MODES is shown as 'unknown' instead of being passed on
 * unchecked.
 */
const permissionModeOf = (mode: unknown): ShownPermissionMode =>
  PERMISSION_MODES.find((known) => known === mode) ?? 'unknown';

const SHORT_LABELS: Readonly<Record<string, string>> = {
  claude: 'Claude',
  openai: 'OpenAI',
  gemini: 'Gemini',
  'azure-foundry': 'Azure',
  'vertex-ai': 'Vertex',
};

/**
 * A subscription runtime with a known descriptor wins over the provider settings. Otherwise the
 * provider decides: 'vertex-ai' with model 'm1' gives "Vertex · m1", and just "Vertex" without a
 * model.
 */
export function vendorModelLine(llm: LlmSettings, t: Translate): string {
  const runtime = llm.activeChatRuntime;
  const plan = runtime.kind === 'subscription' ? subscriptionRuntimeDescriptor(runtime.provider) : undefined;
  if (plan && runtime.kind === 'subscription') {
    // The || matters: a model of blanks trims to an empty string and must fall through to the
    // default label, which ?? would not do.
    const model = runtime.model?.trim() || (plan.offersCliDefaultModel && t('llmTab.cliDefaultModel'));
    return model ? `${plan.planName} · ${model}` : plan.planName;
  }
  const vendor: string = llm.provider ?? '';
  const label = vendor ? vendorLabel(vendor) : t('useStatusBarVendor.notConfigured');
  const model = llm.vendors[vendor]?.model;
  return model ? `${label} · ${model}` : label;
}

/**
 * A short label comes first, then the shared label of a known vendor; an unknown id is shown as it
 * is.
 */
const vendorLabel = (vendor: string): string =>
  SHORT_LABELS[vendor] ?? (isLLMVendor(vendor) ? llmVendorLabel(vendor) : vendor);

/** The model without whose it is, where there is one. */
export const modelOf = (vendorModel: string): string => vendorModel.split(' · ').slice(1).join(' · ') || vendorModel;
