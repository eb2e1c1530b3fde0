// What a model is told about one tool call: what the host knows of it, and, apart from that, what the agent wrote. Its
// length has a bound whatever the call holds.
import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import { isUserKeyboardOrigin } from '../../../shared/chat-origin.ts';
import type { RiskVerdict } from '../../../shared/risk-verdict.ts';
import { formatSandboxCapabilityForPrompt } from '../../sandbox/reviewer-sandbox.ts';
import { SHELL_LITERAL_LIMITS } from '../limits.ts';
import type { ReviewedCallInput, RiskClassifierInput } from './contracts.ts';
import { declaredPathFacts } from './declared-path-facts.ts';
import { RuleBasedRiskClassifier } from './rule-classifier.ts';

const LIMITS = { field: 200, message: 500, path: 512, listed: 8 } as const;

const masked = (text: string) => maskSensitiveData(text).masked;
/** No text of the call can end its block. */
const withoutTags = (text: string) => text.replaceAll('<', String.raw`\u003c`).replaceAll('>', String.raw`\u003e`);

/** The user asked for something themselves, in words. */
export const hasExplicitIntent = ({ trustOrigin, conversationContext }: RiskClassifierInput): boolean =>
  isUserKeyboardOrigin(trustOrigin) && (conversationContext?.recentUserMessage ?? '').trim() !== '';

/** The input as the model gets it. What a command does may stand at its end, so that one is shown whole. */
export function inputForPrompt(finalInput: Readonly<Record<string, unknown>>) {
  let isCut = false;
  const fields = Object.entries(finalInput).map(([name, value]) => {
    const text = masked(typeof value === 'string' ? value : JSON.stringify(value ?? null));
    const room = name === 'command' ? SHELL_LITERAL_LIMITS.commandLength : LIMITS.field;
    if (text.length <= room) return [name, text] as const;
    isCut = true;
    return [name, `${text.slice(0, room)}…`] as const;
  });
  return { fields: Object.fromEntries(fields), isCut };
}

function hostFacts(input: ReviewedCallInput, ruleVerdict: RiskVerdict): string {
  const { executionCwd, permissionReason } = input;
  const paths = declaredPathFacts(input);
  const facts = {
    ruleVerdict: permissionReason === undefined ? ruleVerdict : { ...ruleVerdict, reason: masked(permissionReason) },
    executionCwd: executionCwd.slice(0, LIMITS.path),
    executionCwdTruncated: executionCwd.length > LIMITS.path,
    declaredPathCount: paths.length,
    allDeclaredPathsInsideAllowedDirectories:
      paths.length > 0 && paths.every(({ insideAllowedDirectories }) => insideAllowedDirectories),
    anyDeclaredPathSensitiveRead: paths.some(({ sensitiveRead }) => sensitiveRead),
    anyDeclaredPathSensitiveWrite: paths.some(({ sensitiveWrite }) => sensitiveWrite),
    declaredPaths: paths.slice(0, LIMITS.listed).map(({ path, ...rest }) => ({
      path: path.slice(0, LIMITS.path),
      ...rest,
      pathTruncated: path.length > LIMITS.path,
    })),
    omittedDeclaredPathCount: Math.max(0, paths.length - LIMITS.listed),
    explicitIntentPresent: hasExplicitIntent(input),
  };
  return withoutTags(masked(JSON.stringify(facts)));
}

function untrustedInput(input: ReviewedCallInput): string {
  const { toolName, source, category, pathFields, trustOrigin, conversationContext } = input;
  const message = conversationContext?.recentUserMessage ?? '';
  const shownMessage = message.trim() === '' ? null : masked(message).slice(0, LIMITS.message);
  const rows = [
    `tool: ${toolName}`,
    `source: ${source}`,
    `category: ${category}`,
    `pathFields: ${JSON.stringify(pathFields)}`,
    `trustOrigin: ${trustOrigin}`,
    `input (DLP-redacted): ${JSON.stringify(inputForPrompt(input.finalInput).fields)}`,
    `conversationContext (DLP-redacted): ${JSON.stringify(shownMessage)}`,
    `allowedDirectories: ${JSON.stringify(input.allowedDirectories.slice(0, LIMITS.listed))}`,
    `sensitivePathsAdjacent: ${JSON.stringify(input.sensitivePathsAdjacent.slice(0, LIMITS.listed))}`,
    formatSandboxCapabilityForPrompt(input.sandboxCapability),
  ];
  return withoutTags(rows.map((row) => `${row}\n`).join(''));
}

export function buildUserPrompt(
  input: ReviewedCallInput,
  ruleVerdict: RiskVerdict = new RuleBasedRiskClassifier().classify(input),
): string {
  return [
    '<HOST_POLICY_FACTS>',
    hostFacts(input, ruleVerdict),
    '</HOST_POLICY_FACTS>',
    '<UNTRUSTED_INPUT>',
    `${untrustedInput(input)}</UNTRUSTED_INPUT>`,
  ].join('\n');
}
