/*
 * Reduces the settings that decide the reviewer's models and their route to one text, so that two
 * states can be compared as strings. It takes in the route of the chat model, the picked reviewer
 * and stage models, whether each pick is still offered, and the policy of the presets involved. It
 * reads its arguments and changes nothing. A setting left out of the text cannot make two
 * fingerprints differ.
 */
import { canonicalStringify } from '../../../shared/canonical-json.ts';
import type { LlmSettings, SystemSubagentModelRef } from '../../../shared/models/llm-settings.ts';
import { createModelPickerOptions } from '../../../shared/models/model-picker-options.ts';
import type { InstalledProviderPreset } from '../../../shared/models/provider-preset.ts';
import { systemSubagentRouteIdentity } from '../../../shared/models/provider-route.ts';
import { activeProviderPresetId, getLlmVendorSettings, llmRouteModel } from '../../../shared/models/vendor-settings.ts';

/** The models that were picked for the reviewer of tool calls. Without a pick it is the model that answers chat. */
export interface ReviewerModels {
  readonly model: SystemSubagentModelRef | null;
  readonly stages: readonly (SystemSubagentModelRef | null)[];
}

/**
 * Stands in when no picks are given. { model: null, stages: [null] } gives the same text, since
 * empty picks add no fields.
 */
const CHAT_MODEL: ReviewerModels = { model: null, stages: [] };

/** Two settings with the same text lead the reviewer to the same models by the same way. */
export function reviewerRouteFingerprint(
  llm: LlmSettings,
  installedPresets: readonly InstalledProviderPreset[],
  { model: reviewer, stages }: ReviewerModels = CHAT_MODEL,
): string {
  const picker = createModelPickerOptions({ ...llm, installedProviderPresets: installedPresets });
  // Whether a pick is still offered belongs to the text, so losing a model shows even when the
  // pick itself stays the same.
  const isOffered = ({ vendor, model, route }: SystemSubagentModelRef) =>
    picker.optionsFor(vendor, route).includes(model);
  const presetOf = (presetId: string | undefined) => installedPresets.find(({ providerId }) => providerId === presetId);

  const routeOf = ({ vendor, route }: SystemSubagentModelRef) => {
    const presetId = route?.marketplaceProviderPresetId;
    // Without a preset, or with one that is not installed, the empty object lets this line pass,
    // and presetPolicy below becomes null.
    const { requiresApiKey, capabilities, trust } = presetOf(presetId) ?? {};
    // The saved route stands beside the current one, so a change on either side shows. The
    // configured model is null for the chat provider, as the chat model is already in the text
    // below.
    return {
      saved: route ?? null,
      current: systemSubagentRouteIdentity(llm, vendor, installedPresets, presetId),
      configuredModel: vendor === llm.provider ? null : getLlmVendorSettings(llm.vendors, vendor).model,
      presetPolicy: presetOf(presetId) ? { requiresApiKey, capabilities, trust } : null,
    };
  };

  const presetId = activeProviderPresetId(llm);
  const block = getLlmVendorSettings(llm.vendors, llm.provider);
  // Missing values are written as null so that their fields stay in the text. Stages keep their
  // places, with null for an empty one, so swapping two different stage models changes the result.
  // The preset's address goes before the one in the vendor's block.
  return canonicalStringify({
    ...(reviewer && { reviewerModelAvailable: isOffered(reviewer), reviewerRoute: routeOf(reviewer) }),
    ...(stages.some((stage) => stage !== null) && {
      stageModelsAvailable: stages.map((stage) => stage && isOffered(stage)),
      stageModelRoutes: stages.map((stage) => stage && routeOf(stage)),
    }),
    provider: llm.provider,
    retiredProvider: llm.retiredProvider ?? null,
    marketplaceProviderPresetId: presetId ?? null,
    model: llmRouteModel(block, presetId),
    baseUrl: presetOf(presetId)?.baseUrl ?? block.baseUrl ?? null,
    wire: block.wire ?? null,
    vertexProject: block.vertexProject ?? null,
    vertexLocation: block.vertexLocation ?? null,
  });
}
