import type { LlmSettings, SystemSubagentModelRef } from './llm-settings.ts';
import type { ProviderPresetAddress } from './provider-preset.ts';
import { isSystemSubagentModelRef, systemSubagentRouteIdentity } from './provider-route.ts';
import { getLlmVendorSettings } from './vendor-settings.ts';
import { isLLMVendor } from './vendors.ts';

// Which model writes the summary when a conversation is compacted. Older settings hold the choice as two
// texts; it is carried over when its route still exists, and otherwise kept by name, so the user sees what was lost.

export type CompactionSettings = Pick<LlmSettings, 'vendors'> &
  Partial<Pick<LlmSettings, 'compactionModelSelection' | 'compactionModel' | 'compactionModelRoute'>>;

export interface CompactionModel {
  model: SystemSubagentModelRef | null;
  unavailableLabel?: string;
}

export function isCompactionModelSelection(value: unknown): value is SystemSubagentModelRef | null {
  return value === null || isSystemSubagentModelRef(value);
}

export function compactionModelSelection(
  llm: CompactionSettings,
  installedPresets: readonly ProviderPresetAddress[],
): CompactionModel {
  if (llm.compactionModelSelection !== undefined) return { model: llm.compactionModelSelection };
  const label = llm.compactionModel?.trim() ?? '';
  if (label === '') return { model: null };
  return olderSelection(llm, installedPresets, label);
}

function olderSelection(
  llm: CompactionSettings,
  installedPresets: readonly ProviderPresetAddress[],
  label: string,
): CompactionModel {
  const unavailable = { model: null, unavailableLabel: label };
  const stored = parseOlderRoute(llm.compactionModelRoute ?? '');
  if (!stored) return unavailable;
  const { vendor, baseUrl, presetId, vertexProject, vertexLocation } = stored;
  const block = getLlmVendorSettings(llm.vendors, vendor);
  const vendors = {
    ...llm.vendors,
    [vendor]: { ...block, baseUrl: baseUrl || undefined, vertexProject, vertexLocation },
  };
  const presets = presetId ? [{ providerId: presetId, baseUrl }] : installedPresets;
  const route = systemSubagentRouteIdentity({ vendors }, vendor, presets, presetId || undefined);
  if (!route) return unavailable;
  // The wire belongs to the address that the block has now, not to the one that was stored.
  if (vendor === 'openai-compatible' && !presetId && baseUrl !== (block.baseUrl ?? '')) delete route.wire;
  return { model: { vendor, model: label, route } };
}

function parseOlderRoute(text: string) {
  let parts: unknown;
  try {
    parts = JSON.parse(text);
  } catch {
    return undefined;
  }
  if (!Array.isArray(parts) || parts.length !== 4 || !parts.every((part) => typeof part === 'string')) return undefined;
  const [kind, key, vertexProject, vertexLocation] = parts as [string, string, string, string];
  const [vendor, baseUrl, presetId, ...rest] = key.split('\n');
  if (kind !== 'api' || baseUrl === undefined || presetId === undefined || rest.length > 0) return undefined;
  if (!isLLMVendor(vendor) || (presetId !== '' && vendor !== 'openai-compatible')) return undefined;
  return { vendor, baseUrl, presetId, vertexProject, vertexLocation };
}
