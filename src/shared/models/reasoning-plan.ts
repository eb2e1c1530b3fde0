/*
 * Picks one tagged plan from a route's vendor, its governing catalogue entry and what is known of
 * its reasoning support. planReasoning settles the cases that hold for each vendor first, then
 * branches: OpenAI and Azure go to planOpenAI, other compatible endpoints need a report of their
 * own, and Claude follows the shape of its catalogue entry. Levels pass through
 * nearestAcceptedEffort. warnReasoningFallback and reasoningLevelRungs read the finished plan, one
 * to warn and one to choose the levels on offer. The only state is the set of routes already
 * warned about.
 */
import { allowsImplicitModelLimits, governingEntry, type RouteModel } from './catalog-lookup.ts';
import { resolveReasoningSupport, type ReasoningControl, type ReasoningSupport } from './model-capabilities.ts';
import {
  assertReasoningEffort,
  claudeRequestShape,
  getLlmThinkingBudgetRungs,
  REASONING_EFFORTS,
  REASONING_RUNGS,
  reasoningEffortForBudget,
  type ReasoningEffort,
  type ReasoningRung,
} from './reasoning-levels.ts';
import { DEFAULT_THINKING_BUDGET_TOKENS } from './vendor-settings.ts';
import { isOpenAICompatibleVendor, isSelfHostedVllmVendor } from './vendors.ts';

// Models ask for reasoning in very different shapes. The plan turns the user's one setting into the shape
// that this route's model accepts, or says why nothing is sent.

export type ReasoningPlanSource = 'model-catalog' | 'endpoint-report' | 'host-fallback';

/**
 * The kind decides which other fields exist. requestedEffort is what the settings asked for and
 * effort is what the model accepts, so the two can differ.
 */
export type ReasoningPlan = (
  | { kind: 'none'; source: ReasoningPlanSource; requestedEffort?: ReasoningEffort }
  | { kind: 'openai-effort'; source: ReasoningPlanSource; requestedEffort: ReasoningEffort; effort: ReasoningEffort }
  | {
      kind: 'endpoint-reasoning';
      source: 'endpoint-report';
      control: ReasoningControl;
      requestedEffort?: ReasoningEffort;
      effort?: ReasoningEffort;
    }
  | { kind: 'anthropic-numeric'; source: 'model-catalog'; budgetTokens: number }
  | { kind: 'anthropic-adaptive'; source: 'model-catalog'; requestedEffort: ReasoningEffort; effort?: ReasoningEffort }
) & {
  /** Set by a caller that withholds reasoning itself. */
  suppressed?: true;
};

export interface ReasoningRequest extends RouteModel {
  enableThinking: boolean;
  budgetTokens: number;
  requestedEffort?: ReasoningEffort;
  reasoning?: ReasoningSupport;
}

/**
 * Gives undefined when thinking is off or no branch covers the vendor. A plan of kind 'none'
 * instead means that reasoning was wanted, and its source tells why nothing goes out.
 */
export function planReasoning(request: ReasoningRequest): ReasoningPlan | undefined {
  // Comes before the switch is read, so an effort is checked even when thinking is off.
  if (request.requestedEffort !== undefined) assertReasoningEffort(request.requestedEffort);
  if (!request.enableThinking) return undefined;
  const { vendor } = request;
  // Support that the caller already resolved wins, which is how a report from the endpoint gets in
  // here.
  const reasoning = request.reasoning ?? resolveReasoningSupport(request);
  const entry = governingEntry(request);
  const efforts = entry?.model.reasoning?.effort ?? [];
  // A catalogue that denies reasoning ends the matter for every vendor, before any branch can
  // build a plan.
  if (reasoning?.source === 'model-catalog' && !reasoning.supported) return { kind: 'none', source: 'model-catalog' };

  // An explicit effort beats the token budget. As a function it converts the budget only in the
  // branches that need a level.
  const requestedEffort = () => request.requestedEffort ?? reasoningEffortForBudget(request.budgetTokens);
  // With no levels listed there is nothing to match, so the wanted level goes through unchanged.
  const acceptedEffort = (wanted: ReasoningEffort) => nearestAcceptedEffort(wanted, efforts) ?? wanted;

  if (vendor === 'openai' || vendor === 'azure-foundry') return planOpenAI(request, reasoning, requestedEffort());

  // Self-hosted vLLM skips this block and leaves at the Claude check below without a plan.
  if (isOpenAICompatibleVendor(vendor) && !isSelfHostedVllmVendor(vendor)) {
    // Knowledge from the catalogue is not enough here, since only the endpoint's report names the
    // control to use.
    if (reasoning?.source !== 'endpoint-report') return undefined;
    const { control } = reasoning;
    if (!control) return { kind: 'none', source: 'endpoint-report' };
    // This control takes no level, so the plan carries no effort.
    if (control === 'include_reasoning') return { kind: 'endpoint-reasoning', control, source: 'endpoint-report' };
    const wanted = requestedEffort();
    return {
      kind: 'endpoint-reasoning',
      control,
      source: 'endpoint-report',
      requestedEffort: wanted,
      effort: acceptedEffort(wanted),
    };
  }

  if (vendor !== 'claude') return undefined;
  const shape = claudeRequestShape(entry?.model);
  // The budget goes out as it was given. This test comes first, so it wins should a shape allow
  // both forms.
  if (shape.numericThinking) {
    return { kind: 'anthropic-numeric', budgetTokens: request.budgetTokens, source: 'model-catalog' };
  }
  // The source 'host-fallback' is what makes warnReasoningFallback speak up.
  if (!shape.adaptiveThinking) return { kind: 'none', source: 'host-fallback' };
  const wanted = requestedEffort();
  const effort = nearestAcceptedEffort(wanted, efforts);
  // Without listed levels the effort is left out here, and the wanted level does not take its
  // place.
  return { kind: 'anthropic-adaptive', source: 'model-catalog', requestedEffort: wanted, ...(effort && { effort }) };
}

function planOpenAI(
  request: ReasoningRequest,
  reasoning: ReasoningSupport | undefined,
  requestedEffort: ReasoningEffort,
): ReasoningPlan {
  const listed = governingEntry(request)?.model.reasoning?.effort ?? [];
  if (reasoning?.source === 'endpoint-report') {
    const usesResponses = usesOpenAIResponsesWire(request.vendor, request.model, reasoning, request.baseUrl);
    // The reported control must fit the wire: 'reasoning' for Responses, 'reasoning_effort'
    // otherwise. Azure is always on Responses, so a report of 'reasoning_effort' there gives
    // 'none'.
    if (reasoning.control !== (usesResponses ? 'reasoning' : 'reasoning_effort')) {
      return { kind: 'none', requestedEffort, source: 'endpoint-report' };
    }
    const effort = nearestAcceptedEffort(requestedEffort, listed) ?? requestedEffort;
    return { kind: 'openai-effort', requestedEffort, effort, source: 'endpoint-report' };
  }
  // Without a report the levels must be known: an empty list yields no effort, and so the fallback
  // plan.
  const effort = reasoning?.supported ? nearestAcceptedEffort(requestedEffort, reasoning.efforts ?? []) : undefined;
  return effort
    ? { kind: 'openai-effort', requestedEffort, effort, source: 'model-catalog' }
    : { kind: 'none', requestedEffort, source: 'host-fallback' };
}

/** The most effort that is accepted and not above the request; with none so low, the least accepted. */
export function nearestAcceptedEffort(
  requested: ReasoningEffort,
  accepted: readonly ReasoningEffort[],
): ReasoningEffort | undefined {
  // Filtering the ranked list puts the accepted levels in rank order, whatever order they came in,
  // and both picks below depend on that. If only 'high' is accepted and 'low' is asked for,
  // nothing ranks low enough and kept[0] gives 'high'; an empty list gives undefined.
  const kept = REASONING_EFFORTS.filter((effort) => accepted.includes(effort));
  const rank = REASONING_EFFORTS.indexOf(requested);
  return kept.findLast((effort) => REASONING_EFFORTS.indexOf(effort) <= rank) ?? kept[0];
}

export function usesOpenAIResponsesWire(
  vendor: string,
  model: string,
  reasoning?: ReasoningSupport,
  baseUrl?: string,
): boolean {
  if (vendor === 'azure-foundry') return true;
  if (vendor !== 'openai') return false;
  // A control named by the endpoint outranks both the address and the catalogue.
  if (reasoning?.source === 'endpoint-report' && reasoning.control) return reasoning.control === 'reasoning';
  if (!allowsImplicitModelLimits(vendor, baseUrl)) return false;
  // Support that came from the catalogue is reused; otherwise it is looked up for this route.
  const known = reasoning?.source === 'model-catalog' ? reasoning : resolveReasoningSupport({ vendor, model, baseUrl });
  return known?.supported === true;
}

/** Whether a reply that hit the output limit can be continued where it stopped. */
export const vendorSupportsLengthContinuation = isSelfHostedVllmVendor;

/**
 * Lives as long as the module and is never emptied, so a route warns once per process.
 */
const warnedIdentities = new Set<string>();

/** Says once for each route that a reasoning model is called without reasoning, and how to mend that. */
export function warnReasoningFallback(
  route: { identity: string; model: string; vendor: string },
  plan: ReasoningPlan | undefined,
  warn: (message: string) => void,
): void {
  // A suppressed plan returns before the route is recorded, so a later plan for it can still warn.
  if (plan?.kind !== 'none' || plan.source !== 'host-fallback' || plan.suppressed) return;
  if (warnedIdentities.has(route.identity)) return;
  warnedIdentities.add(route.identity);
  warn(
    `reasoning: no effort levels known for model '${route.model}' on '${route.identity}' — ` +
      'the request carries no reasoning_effort and no reasoning summary. ' +
      `Name the catalog entry the endpoint serves as llm.vendors.${route.vendor}.catalogModel (<provider>/<id>).`,
  );
}

/** The levels that the settings offer; without a route, those that fit below the output limit. */
export function reasoningLevelRungs(outputTokenLimit: unknown, route?: RouteModel): ReasoningRung[] {
  // Thinking is forced on because only the kind of plan matters here; the default budget just
  // fills the required field.
  const plan = route && planReasoning({ ...route, enableThinking: true, budgetTokens: DEFAULT_THINKING_BUDGET_TOKENS });
  const includeMax = (route && governingEntry(route)?.model.reasoning?.effort?.includes('max')) ?? false;
  // A numeric Claude plan and 'include_reasoning' take no named level, so they get the budget
  // rungs instead.
  const takesLevels =
    plan?.kind === 'openai-effort' ||
    plan?.kind === 'anthropic-adaptive' ||
    (plan?.kind === 'endpoint-reasoning' && plan.control !== 'include_reasoning');
  return takesLevels
    ? REASONING_RUNGS.filter((rung) => includeMax || rung.key !== 'max')
    : getLlmThinkingBudgetRungs(outputTokenLimit, includeMax);
}
