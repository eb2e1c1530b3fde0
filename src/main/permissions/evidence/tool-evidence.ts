/*
 * Turns the rule verdict on a call's intent into evidence, and adds what its category calls for:
 * secret files for reads, a screened address for web fetches, the place of the files for writes. A
 * call of another kind carries the verdict alone.
 */
import { isPathWithin } from '../../../shared/path-within.ts';
import type { RuleVerdict } from '../contracts.ts';
import type { CallToJudge, Evidence, EvidenceSources, PolicyOfCall } from './evidence-sources.ts';

/** Of everything but commands: what the rules say of the files, the address or the tool of the call. */
export function toolEvidence(call: CallToJudge, policy: PolicyOfCall, sources: EvidenceSources): Evidence {
  const { intent, paths = [] } = call.context;
  const folder = call.context.projectRulesCwd ?? policy.projectRoot;
  // Without an intent or a folder no rule is matched, and the evidence below starts out empty.
  const verdict = intent && folder !== undefined && sources.matchToolRules?.(intent, folder, ...policy.rules);
  const ruled = verdict ? evidenceOfVerdict(verdict) : {};
  if (call.category === 'read') {
    // One secret file among the paths is enough. A path without a canonical form is passed over.
    const isSecret = paths.some(({ canonicalPath }) => canonicalPath && sources.isSecretFile?.(canonicalPath));
    return { ...ruled, secretRead: isSecret };
  }
  if (intent?.kind === 'webfetch') {
    const leak = sources.screenUrl?.(intent.url, intent.privateNetwork === true);
    // What the rules found about exfiltration wins; the screened address only fills the gap.
    return { ...ruled, exfiltration: ruled.exfiltration ?? (leak === undefined ? undefined : { reason: leak }) };
  }
  if (call.category !== 'write') return ruled;
  return {
    ...ruled,
    fileWrite: {
      insideProject: isInsideProject(call, policy),
      checkpointAvailable: call.context.canCheckpointWrite === true,
    },
  };
}

function evidenceOfVerdict(verdict: RuleVerdict): Evidence {
  const { decision, pattern, floor, floorCode, exfiltration, admissionDenial } = verdict;
  return {
    ...(decision && { rules: { [decision]: pattern ?? '' } }),
    ...(floor !== undefined && { floor: { code: floorCode ?? 'tool-floor', reason: floor } }),
    ...(exfiltration && { exfiltration }),
    ...(admissionDenial !== undefined && { admissionDenial: { code: 'invalid-target', reason: admissionDenial } }),
  };
}

/** Where the file really lies counts, and every one of them. */
function isInsideProject({ context }: CallToJudge, { projectRoot }: PolicyOfCall): boolean {
  // Only an edit brings targets. The length check below matters because `every` holds for an empty
  // list, which would place a write without known targets inside the project.
  const targets = context.intent?.kind === 'edit' ? (context.intent.targets ?? []) : [];
  return (
    projectRoot !== undefined &&
    targets.length > 0 &&
    targets.every(({ canonicalPath }) => isPathWithin(projectRoot, canonicalPath))
  );
}
