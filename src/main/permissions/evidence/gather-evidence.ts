/*
 * Collects what is known about a call into one draft and decides nothing itself. A call with input
 * is routed by category and source to the shell evidence, the tool evidence or both. The draft
 * then lays the mode and the host's facts over those findings, so a denial, floor or exfiltration
 * that the host reports wins over one that was found here.
 */
import type { CodedReason, PermissionRuleEvidence } from '../contracts.ts';
import type { PipelineDraft } from '../issued-decisions.ts';
import type { CallToJudge, Evidence, EvidenceSources, PolicyOfCall } from './evidence-sources.ts';
import { foreignCommandEvidence, shellEvidence } from './shell-evidence.ts';
import { toolEvidence } from './tool-evidence.ts';

/** All that can be found out about a call before anybody is asked. */
export function gatherEvidence(call: CallToJudge, policy: PolicyOfCall, sources: EvidenceSources): PipelineDraft {
  const { toolName: name, source, category, context } = call;
  // A call without input yields no findings, and the draft then rests on the policy, the context
  // and the rules that name the tool.
  const found = call.input && evidenceOf(call, policy, sources);
  return {
    ...found,
    tool: { name, kind: source === 'mcp' ? 'mcp' : category, source, readOnlyHint: context.readOnlyHint === true },
    mode: policy.mode,
    headless: context.headless === true || context.approvalSurface === 'unavailable',
    sessionId: context.sessionId,
    rules: { ...withNamedTools(call, policy, found?.rules), ...sources.rememberedDenial?.(call) },
    admissionDenial: context.admissionDenial ?? unreadableStore(context.permissionStoreError) ?? found?.admissionDenial,
    floor: context.floor ?? found?.floor,
    exfiltration: context.exfiltration ?? found?.exfiltration,
    manualRerun: context.manualRerun === true,
    rationaleAvailable: context.rationaleAvailable === true,
    paths: context.paths,
  };
}

/**
 * A shell tool that is not built in is looked at twice, as a tool and as a command. The command's
 * rules are spread last and so win for the same action.
 */
function evidenceOf(call: CallToJudge, policy: PolicyOfCall, sources: EvidenceSources): Evidence {
  if (call.category !== 'shell') return toolEvidence(call, policy, sources);
  if (call.source === 'builtin') return shellEvidence(call, policy, sources);
  const tool = toolEvidence(call, policy, sources);
  return { ...tool, rules: { ...tool.rules, ...foreignCommandEvidence(call, policy, sources).rules } };
}

const unreadableStore = (reason: string | undefined): CodedReason | undefined =>
  reason === undefined ? undefined : { code: 'policy-unreadable', reason };

/** Old rules name a whole tool. They may refuse any, and allow any but those that run commands. */
function withNamedTools(
  { toolName, category }: CallToJudge,
  { rules, alwaysAllowed }: PolicyOfCall,
  found: Evidence['rules'] = {},
): PermissionRuleEvidence {
  const named = rules.flat().filter(({ pattern, source }) => pattern === toolName && source === undefined);
  const has = (action: string) => named.some((rule) => rule.action === action);
  const allowed = named.find(({ action }) => action === 'allow');
  // An allow rule without a tier counts as 'read': it lets a read tool through, but for a write
  // tool the next line yields false.
  const tier = alwaysAllowed.get(toolName) ?? (allowed && (allowed.tier ?? 'read'));
  const isAllowed = category === 'read' ? tier !== undefined : tier === 'write' && category !== 'shell';
  // Findings come last, so a matched pattern replaces the bare tool name under the same action,
  // while different actions stand side by side.
  return {
    ...(isAllowed && { allow: toolName }),
    ...(has('ask') && { ask: toolName }),
    ...(has('deny') && { deny: toolName }),
    ...found,
  };
}
