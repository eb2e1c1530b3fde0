/*
 * Turns the category and targets of a call into fixed phrases for its effects and the authority it
 * needs, plus a short list of what it touches. The phrases depend on the category alone; the list
 * is cleaned, shortened, freed of duplicates and capped.
 */
import { displaySafeLabel } from '../../../shared/display-safe-text.ts';
import type { ToolCategory } from '../contracts.ts';
import { NO_TARGET } from './contracts/fields.ts';
import type { ActionIdentity } from './contracts/records.ts';

type ActionEffects = Pick<ActionIdentity, 'requestedEffects' | 'affectedResources' | 'requiredAuthority'>;

const EFFECTS: Record<ToolCategory, { readonly requestedEffects: string[]; readonly requiredAuthority: string }> = {
  read: { requestedEffects: ['read data'], requiredAuthority: 'read access' },
  write: { requestedEffects: ['create, change or delete data'], requiredAuthority: 'write access' },
  shell: {
    requestedEffects: ['run a command', 'read, change or delete what the command reaches'],
    requiredAuthority: 'command execution',
  },
  network: {
    requestedEffects: ['send a request to another host', 'receive its answer'],
    requiredAuthority: 'network access',
  },
  meta: { requestedEffects: ['change how the assistant works'], requiredAuthority: 'control of the assistant' },
};

const MAX_RESOURCES = 8;
const MAX_RESOURCE_LENGTH = 160;

/** What a call does, in the words in which the model, the reviewer and the user are told of it. */
export function deriveActionEffects(
  action: Pick<ActionIdentity, 'category' | 'source' | 'toolName' | 'canonicalTargets'>,
): ActionEffects {
  const { category, source, toolName, canonicalTargets } = action;
  // A call without targets is named by its tool, for example tool:builtin:pan.
  const targets = canonicalTargets.length > 0 ? canonicalTargets : [`tool:${source}:${toolName}`];
  // Duplicates are dropped after shortening, so two long targets with the same ending count as
  // one.
  const resources = new Set(targets.map(shortened).filter((target) => target !== ''));
  const affectedResources = resources.size > 0 ? [...resources].slice(0, MAX_RESOURCES) : [NO_TARGET];
  // The copy is shallow: calls of one category share the same requestedEffects array, which must
  // not be changed in place.
  return { ...EFFECTS[category], affectedResources };
}

/** The end of a long path tells more than its beginning. */
function shortened(target: string): string {
  const label = displaySafeLabel(target);
  // A label of 200 characters keeps its last 159, which makes 160 with the ellipsis.
  return label.length <= MAX_RESOURCE_LENGTH ? label : `…${label.slice(1 - MAX_RESOURCE_LENGTH)}`;
}
