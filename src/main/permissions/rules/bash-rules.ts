/*
 * Matches a Bash line against deny, ask and allow rules and returns a verdict with its reason.
 * matchBashRules has the line analysed and inspected, lets restrict try deny and ask, and turns to
 * allow only when restrict found nothing. Restrictions are compared with the argv of each command,
 * allow rules with its words as written, and the fixed floors are checked before an allow rule is
 * tried. proveLiteralArgv uses the same inspection, which is kept with the prepared command.
 */
import type { PreparedShellCommand, StaticArgv } from '../../shell-analysis/contracts.ts';
import { isDestructiveCommandArgv } from '../../shell-analysis/destructive/destructive-commands.ts';
import type { LeadingOptionsMemo } from '../../shell-analysis/programs/leading-options.ts';
import { LITERAL_LENGTH_REASON, PARSER_LIMITS, RUNTIME_EVALUATION_REASON } from '../../shell-analysis/limits.ts';
import { analyseShellCommand, isOverLongCommand } from '../../shell-analysis/prepared-command.ts';
import {
  shellAnalysisWorkBudget,
  shellFloorChecks,
  shellRuleInspectionChecks as checks,
} from '../../shell-analysis/rule-inspection.ts';
import { bashStaticFloor } from '../../shell-analysis/floor/static-floor.ts';
import type { ShellRuleVerdict } from '../evidence/evidence-sources.ts';
import { type Restriction, restrictionRuleMatches } from './restriction-match.ts';
import type { ShellRuleSpecifier } from './rule-specifier.ts';
import {
  type InspectedCommand,
  inspectShellCommandForRules,
  type ShellRuleInspection,
} from './shell-rule-inspection.ts';
import { literalRuleWord } from './shell-rule-words.ts';

// What the user's rules say about a Bash line. One command that is forbidden forbids the line; to allow it, each of its
// commands must be allowed and must be nothing but its words.

export interface ShellRule {
  /**
   * The text that verdicts show; the matching itself goes by spec.
   */
  readonly pattern: string;
  readonly spec: ShellRuleSpecifier;
}

export interface ShellRuleLists {
  readonly deny: readonly ShellRule[];
  readonly ask: readonly ShellRule[];
  readonly allow: readonly ShellRule[];
}

/**
 * A null decision is no refusal. It says that the rules settle nothing, and the reason tells why.
 */
const silent = (reason: string): ShellRuleVerdict => ({ decision: null, pattern: null, reason });

export function matchBashRules(
  command: string | PreparedShellCommand,
  rules: ShellRuleLists,
  cwd: string,
): ShellRuleVerdict {
  const restrictions = rules.deny.length + rules.ask.length;
  if (restrictions + rules.allow.length === 0) return silent('no shell rules');
  const isLong = isOverLongCommand(command);
  // A long line gets the parser's own byte limit only when something could forbid it, as allow
  // turns long lines away anyway. So a long echo followed by '; rm x' is still denied by Bash(rm).
  const prepared = analyseShellCommand(command, isLong && restrictions > 0 ? PARSER_LIMITS.sourceBytes : undefined);
  const inspection = inspectOnce(prepared, cwd);
  return (
    (restrictions > 0 ? restrict(inspection, rules) : undefined) ?? allow({ prepared, inspection, isLong }, rules, cwd)
  );
}

/**
 * The key holds the folder, so one prepared command that is looked at from two folders is
 * inspected for each. The cast relies on this key being used for inspections alone.
 */
function inspectOnce(prepared: PreparedShellCommand, cwd: string): ShellRuleInspection {
  const key = `restriction-shape\0${cwd}`;
  const known = prepared.facts.get(key) as ShellRuleInspection | undefined;
  const inspection = known ?? inspectShellCommandForRules(prepared, cwd);
  prepared.facts.set(key, inspection);
  return inspection;
}

function restrict(inspection: ShellRuleInspection, { deny, ask }: ShellRuleLists): ShellRuleVerdict | undefined {
  // One budget for all commands and for both the deny and the ask rules of this call.
  const budget = shellAnalysisWorkBudget();
  // A failed inspection leaves no commands, so no rule matches and its reason turns into an ask
  // below. The memo belongs to one command and serves both passes over the rules.
  const commands = (inspection.ok ? inspection.commands : []).map(({ argv }) => ({
    argv,
    memo: new Map() as LeadingOptionsMemo,
  }));
  const firstOf = (rules: readonly ShellRule[]) =>
    rules.find(({ spec }) => {
      const restriction = restrictionOf(spec);
      return restriction && commands.some(({ argv, memo }) => restrictionRuleMatches(restriction, argv, memo, budget));
    });
  const denied = firstOf(deny);
  if (denied) return { decision: 'deny', pattern: denied.pattern, reason: `deny rule ${denied.pattern}` };
  // Comes after deny, so that a forbidden command in plain view is denied even if another part is
  // hidden, and before the ask rules, where it changes only the reason and the pattern.
  const unseen = inspection.ok ? inspection.hidden[0] : inspection.reason;
  if (unseen !== undefined) {
    return { decision: 'ask', pattern: null, reason: `shell rules could not inspect every command (${unseen})` };
  }
  const asked = firstOf(ask);
  return asked && { decision: 'ask', pattern: asked.pattern, reason: `ask rule ${asked.pattern}` };
}

/**
 * A rule is translated whole or not at all: one token without a literal word gives undefined, and
 * firstOf then passes over that rule.
 */
function restrictionOf({ tokens, wildcard }: ShellRuleSpecifier): Restriction | undefined {
  const words = tokens.map((token) => literalRuleWord(token, 'bash'));
  return words.every((word) => word !== undefined) ? { words, wildcard } : undefined;
}

interface Line {
  readonly prepared: PreparedShellCommand;
  readonly inspection: ShellRuleInspection;
  readonly isLong: boolean;
}

function allow({ prepared, inspection, isLong }: Line, rules: ShellRuleLists, cwd: string): ShellRuleVerdict {
  if (isLong) return silent(LITERAL_LENGTH_REASON);
  if (rules.allow.length === 0) return silent('no allow rule');
  if (!inspection.ok) return silent(`unparseable: ${inspection.reason}`);
  const { commands, hidden, allowBlockers, ordinaryAsk = RUNTIME_EVALUATION_REASON } = inspection;
  // One entry in either list is enough to stop the allow; the first is given as the reason.
  const objection = hidden[0] ?? allowBlockers[0];
  if (objection !== undefined) return silent(objection);
  const [first] = commands;
  if (!first) return silent('no command');

  const { sensitive, outcome, exactLiteralEvaluation: isExact = false } = bashStaticFloor(prepared, cwd);
  if (sensitive) return silent(`sensitive path (floor): ${sensitive}`);
  const floor = destructionOf(prepared.command, commands, isExact);
  if (floor !== undefined) return silent(floor);
  if (outcome === 'unproven' && !isExact) return silent(ordinaryAsk);
  if (isExact) {
    // A line of this kind passes only as a single command without blockers, named word for word by
    // a rule without a wildcard. A rule that ends in * never covers it.
    const isAlone = commands.length === 1 && first.allowBlockers.length === 0;
    const exact = isAlone && rules.allow.find(({ spec }) => !spec.wildcard && covers(spec, first.rawWords));
    return exact ? allowed([exact.pattern]) : silent(ordinaryAsk);
  }

  // A set, so that a rule covering two commands is named once. For 'echo hi && ls' it holds
  // Bash(echo *) and Bash(ls), in the order of the commands.
  const used = new Set<string>();
  for (const { allowBlockers: blockers, rawWords } of commands) {
    if (blockers[0] !== undefined) return silent(blockers[0]);
    // Different commands may be covered by different rules; a single uncovered one ends the allow.
    const covering = rules.allow.find(({ spec }) => covers(spec, rawWords));
    if (!covering) return silent('a subcommand is not covered by any allow rule');
    used.add(covering.pattern);
  }
  return allowed([...used]);
}

/** The words of an evaluation that is named whole are data; only its program counts. */
function destructionOf(text: string, commands: readonly InspectedCommand[], isExact: boolean): string | undefined {
  // With isExact, the argv 'eval', 'rm x' is judged as 'eval' alone.
  const judged = (argv: StaticArgv) => (isExact ? argv.slice(0, 1) : argv);
  // The text checks read the whole line and each raw command. They are skipped for an exact
  // evaluation, where they would judge its data.
  const isDestructive =
    (!isExact && [text, ...commands.map(({ raw }) => raw)].some(shellFloorChecks.isDestructiveText)) ||
    commands.some(({ argv }) => isDestructiveCommandArgv(judged(argv)));
  if (isDestructive) return 'destructive command (floor)';
  const floor = commands
    .map(({ argv }) => shellFloorChecks.argvFloor(judged(argv)))
    .find((found) => found !== undefined);
  return floor && `${floor} (no allow rule covers it)`;
}

const allowed = (patterns: readonly string[]): ShellRuleVerdict => ({
  decision: 'allow',
  patterns,
  reason: `allow rules ${patterns.join(', ')}`,
});

/** Word by word as written, so that a rule made from a command always covers that command. */
const covers = ({ tokens, wildcard }: ShellRuleSpecifier, rawWords: StaticArgv): boolean =>
  (wildcard ? rawWords.length >= tokens.length : rawWords.length === tokens.length) &&
  tokens.every((token, at) => rawWords[at] === token);

export type LiteralArgvProof =
  | { readonly proven: true; readonly commands: readonly InspectedCommand[] }
  | { readonly proven: false; readonly reason: string };

/** Whether a line is nothing but the words of its commands, so that a rule can name it. */
export function proveLiteralArgv(command: string | PreparedShellCommand, cwd: string): LiteralArgvProof {
  const prepared = analyseShellCommand(command);
  const inspection = inspectOnce(prepared, cwd);
  if (!inspection.ok) return { proven: false, reason: inspection.reason };
  const { commands, hidden, allowBlockers } = inspection;
  // An undefined entry is a word whose value isn't known. The length is checked because every() is
  // true for an empty list.
  const isLiteral = commands.length > 0 && commands.every(({ argv }) => !argv.includes(undefined));
  // The first reason wins, and literalProofFailure is asked only when nothing before it objected.
  const reason =
    hidden[0] ??
    allowBlockers[0] ??
    commands.flatMap((each) => each.allowBlockers)[0] ??
    (isLiteral ? checks.literalProofFailure(prepared, cwd) : 'non-literal command');
  return reason === undefined ? { proven: true, commands } : { proven: false, reason };
}
