import { createLogger } from '../../logging/logger.ts';
import { lookupUserDenial } from '../answers/approval-memory.ts';
import { approvalMemoryIdentity } from '../answers/approval-memory-identity.ts';
import type { PermissionRuleEvidence } from '../contracts.ts';
import type { CallToJudge } from './evidence-sources.ts';

const log = createLogger('permission');

/** "Never allow this" holds in the modes too that ask nobody. */
export function rememberedDenial({ toolName, source, input, context }: CallToJudge): PermissionRuleEvidence {
  if (!input || context.manualRerun) return {}; // whoever runs it again is asked, and may answer otherwise now
  const { approvalCacheKey, approvalMemory, trustOrigin, projectRulesCwd: cwd, sessionId } = context;
  try {
    const identity = approvalMemoryIdentity(approvalCacheKey, approvalMemory);
    const denial = lookupUserDenial({ toolName, args: input, source, trustOrigin, identity }, { cwd, sessionId });
    return denial ? { deny: `The user never allows this (scope=${denial.scope}).` } : {};
  } catch (error) {
    log.warn({ err: error }, 'remembered denials could not be looked up');
    return { ask: 'Remembered denials could not be looked up.' };
  }
}
