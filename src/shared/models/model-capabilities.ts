/*
 * Answers three questions about the model of a route: which inputs it takes, whether it calls
 * tools and whether it reasons. Each resolver gets an entry from governingEntry, shapes an answer
 * from it where the entry speaks to the question, and then weighs that against what the endpoint
 * reported. The source field of the result tells which side won, and undefined means that no side
 * said anything.
 */
import { catalogEntryName, governingEntry, type RouteModel } from './catalog-lookup.ts';
import type { ModelListEntry } from './model-list.ts';
import type { ReasoningEffort } from './reasoning-levels.ts';

// What a model can do. An entry that the user named outranks the endpoint's list, because an endpoint that
// needs one rarely describes itself well; an entry found by the model's name alone comes after it.

export interface InputModalities {
  input: string[];
  source: 'model-catalog' | 'provider-reported' | 'vendor-setting';
  catalogEntry?: string;
}

export interface ToolCallSupport {
  supported: boolean;
  source: 'model-catalog' | 'provider-reported';
  catalogEntry?: string;
}

const REASONING_CONTROLS = ['reasoning', 'reasoning_effort', 'include_reasoning'] as const;
export type ReasoningControl = (typeof REASONING_CONTROLS)[number];

export interface ReasoningSupport {
  supported: boolean;
  source: 'model-catalog' | 'endpoint-report';
  catalogEntry?: string;
  efforts?: ReasoningEffort[];
  /** The request parameter that the endpoint says it reads. */
  control?: ReasoningControl;
}

/**
 * Names are compared trimmed and in lower case, so ' Tools ' counts as 'tools'. A missing list
 * becomes an empty one, which the callers treat as no report.
 */
const names = (list: readonly string[] | undefined) =>
  (list ?? []).map((name) => name.trim().toLowerCase()).filter((name) => name !== '');

export function resolveInputModalities(
  route: RouteModel & { imageInput?: boolean; reported?: readonly string[] },
): InputModalities | undefined {
  const base = knownInputModalities(route);
  if (route.imageInput === undefined) return base;
  // The user's setting decides about 'image' alone. It is taken out first so that it cannot appear
  // twice: ['image', 'text'] becomes ['text', 'image'] when images are on and ['text'] when they
  // are off. If nothing else is known, the result is ['image'] or an empty list.
  const others = (base?.input ?? []).filter((name) => name !== 'image');
  return { input: route.imageInput ? [...others, 'image'] : others, source: 'vendor-setting' };
}

function knownInputModalities(route: RouteModel & { reported?: readonly string[] }): InputModalities | undefined {
  const entry = governingEntry(route);
  const listed = entry?.model.modalities?.input;
  const fromCatalog: InputModalities | undefined =
    entry && listed ? { input: listed, source: 'model-catalog', catalogEntry: catalogEntryName(entry) } : undefined;
  // Both conditions are needed: a named entry that lists no input modalities must still let the
  // endpoint's report through.
  if (route.catalogModel && fromCatalog) return fromCatalog;
  const reported = names(route.reported);
  return reported.length > 0 ? { input: reported, source: 'provider-reported' } : fromCatalog;
}

export function resolveToolCallSupport(
  route: RouteModel & { reported?: readonly string[] },
): ToolCallSupport | undefined {
  const entry = governingEntry(route);
  // A stated false is an answer too, so the test below is against undefined and not for truth.
  const stated = entry?.model.toolCall;
  const fromCatalog: ToolCallSupport | undefined =
    entry && stated !== undefined
      ? { supported: stated, source: 'model-catalog', catalogEntry: catalogEntryName(entry) }
      : undefined;
  if (route.catalogModel && fromCatalog) return fromCatalog;
  // Lists of parameters are often incomplete: only a "tools" that is there says something.
  return names(route.reported).includes('tools') ? { supported: true, source: 'provider-reported' } : fromCatalog;
}

export function resolveReasoningSupport(
  route: RouteModel & { reported?: Pick<ModelListEntry, 'supportedParameters' | 'pricing'> },
): ReasoningSupport | undefined {
  const entry = governingEntry(route);
  const reasoning = entry?.model.reasoning;
  const fromCatalog: ReasoningSupport | undefined =
    entry && reasoning
      ? {
          supported: reasoning.supported,
          source: 'model-catalog',
          catalogEntry: catalogEntryName(entry),
          ...(reasoning.effort?.length && { efforts: reasoning.effort }),
        }
      : undefined;
  if (route.catalogModel && fromCatalog) return fromCatalog;
  const parameters = names(route.reported?.supportedParameters);
  // The order of REASONING_CONTROLS decides, not that of the report: an endpoint that lists
  // 'reasoning_effort' before 'reasoning' still gets 'reasoning'.
  const control = REASONING_CONTROLS.find((name) => parameters.includes(name));
  // A price for internal reasoning is also taken as support, but then the result names no control.
  // Silence of the endpoint is no denial, so the catalogue's answer stands, whether it says yes or
  // no.
  if (!control && !route.reported?.pricing?.internalReasoning) return fromCatalog;
  return { supported: true, source: 'endpoint-report', ...(control && { control }) };
}
