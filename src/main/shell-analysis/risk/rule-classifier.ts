// How risky a call is by fixed rules. It answers at once, always, and the same for the same call.
import type { RiskVerdict } from '../../../shared/risk-verdict.ts';
import { inspectBashCommand, inspectPowerShellCommand } from '../host-shell-checks.ts';
import { isGraphMetadataRead } from './tool-request-facts.ts';
import { screenUrlEgress } from './url-egress.ts';
import type { RiskClassifierInput } from './contracts.ts';
import { type DeclaredPathFacts, declaredPathFacts } from './declared-path-facts.ts';

type Rule = (input: RiskClassifierInput, paths: readonly DeclaredPathFacts[]) => RiskVerdict | undefined;

/** These only start or look at agents of the host, whose own calls are judged one by one. */
const HOST_DETERMINED: ReadonlyMap<string, string> = new Map([
  ['agent_spawn', 'meta'],
  ['agent_status', 'read'],
  ['agent_list', 'read'],
]);

export const isHostDeterminedRiskTool = ({
  toolName,
  source,
  category,
}: Pick<RiskClassifierInput, 'toolName' | 'source' | 'category'>): boolean =>
  source === 'builtin' && HOST_DETERMINED.get(toolName) === category;

const low = (reason: string): RiskVerdict => ({ level: 'low', reason });
const high = (reason: string): RiskVerdict => ({ level: 'high', reason });

const textOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined);

const secretPath: Rule = ({ category }, paths) => {
  const hit = paths.find(({ sensitiveRead, sensitiveWrite }) => (category === 'read' ? sensitiveRead : sensitiveWrite));
  return hit && high(`${category === 'read' ? 'reads' : 'touches'} a protected path`);
};

const shellCommand: Rule = ({ category, toolName, finalInput, executionCwd }) => {
  const command = category === 'shell' ? textOf(finalInput['command']) : undefined;
  if (command === undefined) return undefined;
  const inspect = toolName === 'powershell' ? inspectPowerShellCommand : inspectBashCommand;
  const { sensitivePath, exfiltration, isDestructive, isReadOnly } = inspect(command, executionCwd);
  if (exfiltration) return high('the command may send file data away');
  if (sensitivePath) return high('the command touches a protected path');
  if (isDestructive) return high('the command destroys data');
  return isReadOnly ? low('the command only reads') : undefined;
};

const address: Rule = ({ finalInput }) => {
  const url = textOf(finalInput['url']);
  const screened = url === undefined ? undefined : screenUrlEgress({ url });
  return screened?.outcome === 'screened' ? high(`the address may carry data out (${screened.signal})`) : undefined;
};

const PROFILE_HOST = 'graph.microsoft.com';

const ownProfile: Rule = ({ category, finalInput }) => {
  const url = category === 'network' ? URL.parse(textOf(finalInput['url']) ?? '') : null;
  const isProfile =
    url?.protocol === 'https:' &&
    url.host === PROFILE_HOST &&
    url.search === '' &&
    isGraphMetadataRead(finalInput, { path: url.pathname });
  return isProfile ? low("reads the user's own profile") : undefined;
};

const outsideWrite: Rule = ({ category }, paths) =>
  category === 'write' && paths.some(({ insideAllowedDirectories }) => !insideAllowedDirectories)
    ? high('writes outside the allowed directories')
    : undefined;

/** Plugins and servers say themselves that they read; the host's own tools are known to. */
const plainRead: Rule = ({ category, source }, paths) =>
  category === 'read' && source === 'builtin' && paths.every(({ insideAllowedDirectories }) => insideAllowedDirectories)
    ? low('reads inside the allowed directories')
    : undefined;

const RULES: readonly Rule[] = [
  secretPath,
  shellCommand,
  address,
  (input) => (isHostDeterminedRiskTool(input) ? low('works with agents of this host') : undefined),
  ownProfile,
  outsideWrite,
  plainRead,
];

export class RuleBasedRiskClassifier {
  classify(input: RiskClassifierInput): RiskVerdict {
    const paths = factsOf(input);
    for (const rule of paths ? RULES : []) {
      const verdict = rule(input, paths!);
      if (!verdict) continue;
      const { permissionReason } = input;
      return permissionReason === undefined ? verdict : { ...verdict, reason: permissionReason };
    }
    return { level: 'medium', reason: 'no rule matched (fail-safe medium)' };
  }
}

/** Nothing for a patch that cannot be read: its paths are unknown, and no rule may pass it. */
function factsOf(input: RiskClassifierInput): DeclaredPathFacts[] | undefined {
  try {
    return declaredPathFacts(input);
  } catch {
    return undefined;
  }
}
