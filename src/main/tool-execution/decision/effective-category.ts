import type { OperationRule, ToolCategory, ToolInput, ToolRecord } from '../contracts.ts';

// Plugins and servers say themselves what their tools do. The host derives its own view from the input, notes where the
// two differ, and decides by it once the user has turned that on.

export interface CategoryFacts {
  readonly tool: ToolRecord;
  readonly declared: ToolCategory;
  readonly input: ToolInput;
  readonly hostClassifiesRisk: boolean;
  /** The plugin's files are walled off, so that its "read" can be believed. */
  readonly isSandboxContained: boolean;
  readonly operation?: OperationRule;
}

export interface EffectiveCategory {
  readonly category: ToolCategory;
  readonly hostDerived: ToolCategory;
  readonly isEnforced: boolean;
  readonly isClassifiable: boolean;
}

export function effectiveCategory(facts: CategoryFacts): EffectiveCategory {
  const { tool, declared, input, hostClassifiesRisk, isSandboxContained, operation } = facts;
  const isClassifiable = tool.source !== 'builtin' && declared !== 'meta';
  const isHintedRead = tool.source === 'plugin' && tool.mcpReadOnlyHint === true && declared === 'read';
  const isCommandFreeRead = isHintedRead && commandTextsOf(input).length === 0;
  const hostDerived = isClassifiable ? deriveCategory(input, isCommandFreeRead) : declared;
  const isEnforced = hostClassifiesRisk || isHintedRead;
  let category = isEnforced && isClassifiable ? hostDerived : declared;
  if (tool.source === 'plugin' && category === 'read' && !isSandboxContained && !isCommandFreeRead) category = 'write';
  if (operation) category = [operation.kind, operation.minimumRisk].reduce(moreDemanding, category);
  return { category, hostDerived, isEnforced, isClassifiable };
}

const COMMAND_FIELDS = ['command', 'commands', 'cmd', 'script'];
const ADDRESS_FIELDS = ['url', 'uri', 'endpoint', 'href'];

const textsIn = (input: ToolInput, fields: readonly string[]): string[] =>
  fields
    .flatMap((field) => (Object.hasOwn(input, field) ? input[field] : []))
    .filter((value): value is string => typeof value === 'string' && value.trim() !== '');

export const commandTextsOf = (input: ToolInput): string[] => textsIn(input, COMMAND_FIELDS);

/** What can't be told from the input may change something. */
function deriveCategory(input: ToolInput, isKnownRead: boolean): ToolCategory {
  if (commandTextsOf(input).length > 0) return 'shell';
  if (textsIn(input, ADDRESS_FIELDS).some((text) => /^[a-z][a-z0-9+.-]*:\/\//i.test(text))) return 'network';
  return isKnownRead ? 'read' : 'write';
}

const DEMAND: readonly ToolCategory[] = ['read', 'write', 'network', 'shell'];

const moreDemanding = (a: ToolCategory, b: ToolCategory): ToolCategory =>
  DEMAND.indexOf(b) > DEMAND.indexOf(a) ? b : a;
