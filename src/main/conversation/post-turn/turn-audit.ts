import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import { maskTexts } from '../../../shared/dlp/mask-texts.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { normalizeAiSdkUsageForCost } from '../../../shared/models/cost.ts';
import type { LlmSettings } from '../../../shared/models/llm-settings.ts';
import { activeLlmRouteModel } from '../../../shared/models/vendor-settings.ts';
import { isLLMVendor } from '../../../shared/models/vendors.ts';
import { redactHomePathsInText } from '../../permissions/dlp/home-paths.ts';
import type { PostTurnInput } from '../contracts.ts';

export type TurnAuditFields = Pick<
  PostTurnInput,
  | 'sessionId'
  | 'input'
  | 'output'
  | 'toolCalls'
  | 'tokenUsage'
  | 'usageByModel'
  | 'subscriptionUsage'
  | 'toolExposure'
  | 'route'
  | 'modelSettings'
>;

const SHOWN_CHARS = 500;
/** A secret that is cut in two is not recognised, so more is looked at than is kept. */
const EXAMINED_CHARS = 4_000;

/** The row is read by people, and a turn that wrote long files must not cost the log the tokens it took. */
function excerpt(text: string): string {
  const { masked } = maskSensitiveData(text.slice(0, EXAMINED_CHARS));
  return redactHomePathsInText(masked).slice(0, SHOWN_CHARS);
}

export function turnAuditOf(turn: PostTurnInput, output: string, llm: LlmSettings | undefined): TurnAuditFields {
  const { tokenUsage, usageByModel, subscriptionUsage, toolExposure, modelSettings } = turn;
  const vendor = turn.vendorProvider ?? llm?.provider;
  const model = turn.vendorModel ?? (llm && activeLlmRouteModel(llm));
  return definedFields({
    sessionId: turn.sessionId,
    input: excerpt(turn.input),
    output: excerpt(output),
    toolCalls: turn.toolCalls.map((call) => ({
      ...call,
      input: maskTexts(call.input, excerpt) as typeof call.input,
    })),
    tokenUsage: isLLMVendor(vendor) ? normalizeAiSdkUsageForCost(tokenUsage, vendor) : tokenUsage,
    usageByModel: usageByModel?.map((entry) => ({
      ...entry,
      tokenUsage: normalizeAiSdkUsageForCost(entry.tokenUsage, entry.vendorProvider),
    })),
    subscriptionUsage,
    toolExposure,
    route: tokenUsage && vendor && model ? `${vendor}/${model}` : turn.route,
    modelSettings,
  });
}
