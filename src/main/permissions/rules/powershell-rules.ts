/*
 * Decides what deny, ask and allow rules say about one PowerShell line, from the commands that a
 * reader extracts from it. Restrictions come first and may act on a partial view of the line.
 * Permission is considered only after they are silent, and needs a full extraction, the reader's
 * static checks and a rule for each command. A null decision means that the rules settle nothing,
 * and its reason tells why.
 */
import type { StaticFloorResult } from '../../shell-analysis/contracts.ts';
import { LITERAL_LENGTH_REASON, RUNTIME_EVALUATION_REASON } from '../../shell-analysis/limits.ts';
import { isOverLongCommand } from '../../shell-analysis/prepared-command.ts';
import { canonicalPowerShellName, isNativePowerShellProgram } from '../../shell-analysis/powershell/catalogue.ts';
import type { ShellPlanEvidence } from '../contracts.ts';
import type { ShellRuleVerdict } from '../evidence/evidence-sources.ts';
import type { ShellRuleLists } from './bash-rules.ts';
import type { ShellRuleSpecifier } from './rule-specifier.ts';
import { literalRuleWord } from './shell-rule-words.ts';

// What the user's rules say about a PowerShell line. PowerShell knows each command by many names and reads parameters in
// any case, so what is forbidden is compared in one form; what is allowed, as it stands.

export type PowerShellExtraction =
  | {
      readonly ok: true;
      readonly commands: readonly (readonly string[])[];
      /** Why the commands are not all that runs. */
      readonly opaque: string | null;
      readonly exactLiteralEvaluation?: boolean;
    }
  | { readonly ok: false; readonly reason: string; readonly visible: readonly (readonly string[])[] };

/** What understands PowerShell text. */
export interface PowerShellReader {
  /**
   * Called with restrictionsOnly true for an over-long line, whose commands are then used for deny
   * and ask rules alone.
   */
  extractCommands(command: string, restrictionsOnly: boolean): PowerShellExtraction;
  staticFloor(command: string, cwd: string, plan: ShellPlanEvidence | undefined): StaticFloorResult;
  proveArgv(
    command: string,
    plan: ShellPlanEvidence | undefined,
  ): { readonly proven: true } | { readonly proven: false; readonly reason: string };
}

export interface PowerShellLine {
  readonly command: string;
  readonly cwd: string;
  readonly plan?: ShellPlanEvidence;
  /** Rules that end in a wildcard allow nothing. */
  readonly exactAllowOnly?: boolean;
}

const silent = (reason: string): ShellRuleVerdict => ({ decision: null, pattern: null, reason });

export function matchPowerShellRules(
  line: PowerShellLine,
  { deny, ask, allow }: ShellRuleLists,
  reader: PowerShellReader | undefined,
): ShellRuleVerdict {
  // Filtered before the count below, so a line with only wildcard allow rules ends as if there
  // were no rules.
  const allowing = line.exactAllowOnly ? allow.filter(({ spec }) => !spec.wildcard) : allow;
  if (deny.length + ask.length + allowing.length === 0) return silent('no powershell rules');
  const { command } = line;
  const isLong = isOverLongCommand(command);
  const hasRestrictions = deny.length + ask.length > 0;
  if (isLong && !hasRestrictions) return silent(LITERAL_LENGTH_REASON);
  // Without a reader nothing is visible but a reason is set, so any deny or ask rule leads to an
  // ask, while allow rules alone stay silent.
  const extraction: PowerShellExtraction = reader?.extractCommands(command, isLong) ?? {
    ok: false,
    reason: 'PowerShell cannot be read here',
    visible: [],
  };
  const restricted = hasRestrictions ? restrict(extraction, { deny, ask }) : undefined;
  if (restricted) return restricted;
  // An over-long line can be denied or asked about above, but goes no further towards an allow.
  if (isLong) return silent(LITERAL_LENGTH_REASON);
  if (allowing.length === 0) return silent('no allow rule');
  if (!extraction.ok) return silent(`unreadable: ${extraction.reason}`);
  return reader ? permit(line, extraction, allowing, reader) : silent('no allow rule');
}

function restrict(
  extraction: PowerShellExtraction,
  { deny, ask }: Pick<ShellRuleLists, 'deny' | 'ask'>,
): ShellRuleVerdict | undefined {
  const commands = extraction.ok ? extraction.commands : extraction.visible;
  const forms = commands.map((argv) => [argv, normalizePowerShellArgv(argv)] as const);
  const isMeant = (rule: ShellRuleSpecifier) => {
    const words = literalWords(rule.tokens);
    const normal = normalizePowerShellArgv(rule.tokens);
    // Either form is enough. The literal one still catches a command when normalising would change
    // the rule's words and the command's differently.
    return forms.some(
      ([argv, normalArgv]) => restricts(words, rule.wildcard, argv) || restricts(normal, rule.wildcard, normalArgv),
    );
  };
  // Before the test for unseen parts: a forbidden command that is visible denies the line even
  // when the rest cannot be read.
  const denied = deny.find(({ spec }) => isMeant(spec));
  if (denied) return { decision: 'deny', pattern: denied.pattern, reason: `deny rule ${denied.pattern}` };
  const unseen = extraction.ok ? extraction.opaque : extraction.reason;
  // Any hidden part asks, whatever the rules name, because a forbidden command could be in it. No
  // pattern is given, as no rule matched.
  if (unseen !== null) {
    return { decision: 'ask', pattern: null, reason: `powershell rules could not inspect every command (${unseen})` };
  }
  const asked = ask.find(({ spec }) => isMeant(spec));
  return asked && { decision: 'ask', pattern: asked.pattern, reason: `ask rule ${asked.pattern}` };
}

function permit(
  { command, cwd, plan }: PowerShellLine,
  { opaque, commands, exactLiteralEvaluation: isExact = false }: Extract<PowerShellExtraction, { ok: true }>,
  rules: ShellRuleLists['allow'],
  reader: PowerShellReader,
): ShellRuleVerdict {
  if (opaque !== null) return silent(opaque);
  if (commands.length === 0) return silent('no command');
  const floor = reader.staticFloor(command, cwd, plan);
  // An unproven outcome is tolerated only for an exact literal evaluation; a sensitive finding or
  // a limited analysis ends the permission in both cases.
  if (floor.sensitive || floor.analysisLimited || (floor.outcome === 'unproven' && !isExact)) {
    return silent(floor.exfiltration ?? floor.sensitive ?? floor.ordinaryAsk ?? RUNTIME_EVALUATION_REASON);
  }
  const proof = reader.proveArgv(command, plan);
  if (!proof.proven) return silent(proof.reason);
  // An exact literal evaluation can be covered only by rules without a wildcard.
  const usable = isExact ? rules.filter(({ spec }) => !spec.wildcard) : rules;
  // Compared word for word, with case and aliases left alone: an allow for Get-Date does not cover
  // get-date, though a deny would catch both.
  const covering = commands.map((argv) =>
    usable.find(({ spec }) => beginsWith(argv, literalWords(spec.tokens), spec.wildcard)),
  );
  if (!covering.every((rule) => rule !== undefined)) return silent('a command is not covered by any allow rule');
  // Two commands covered by the same rule list its pattern once.
  const patterns = [...new Set(covering.map(({ pattern }) => pattern))];
  return { decision: 'allow', patterns, reason: `allow rules ${patterns.join(', ')}` };
}

const literalWords = (words: readonly string[]): string[] =>
  words.map((word) => literalRuleWord(word, 'powershell') ?? word);

/**
 * With mayGoOn the words are a prefix, otherwise the lengths must agree too: Get-Date alone does
 * not cover Get-Date -x, as 2 words are not 1.
 */
const beginsWith = (argv: readonly string[], words: readonly string[], mayGoOn: boolean): boolean =>
  (mayGoOn ? argv.length >= words.length : argv.length === words.length) &&
  words.every((word, at) => argv[at] === word);

/** A rule of one word means every use of that command. */
const restricts = (words: readonly string[], wildcard: boolean, argv: readonly string[]): boolean =>
  beginsWith(argv, words, wildcard || words.length === 1);

/** One form for all spellings of a command. */
export function normalizePowerShellArgv(argv: readonly string[]): string[] {
  const [program = '', ...rest] = literalWords(argv);
  // Strips the folder, trailing dots and one program extension, so C:\bin\Tool.EXE. becomes Tool.
  // The dots go twice because removing the extension can expose more: tool..exe leaves tool. with
  // its dot first.
  const bare = program
    .slice(Math.max(program.lastIndexOf('/'), program.lastIndexOf('\\')) + 1)
    .replace(/\.+$/, '')
    .replace(/\.(?:exe|com|cmd|bat)$/i, '')
    .replace(/\.+$/, '');
  // A name that is stripped to nothing, such as a lone dot, is kept as written.
  const name = canonicalPowerShellName(bare || program);
  const words = rest.map((word) => {
    const dashed = word.replace(/[\u2013-\u2015]/g, '-');
    // Native programs read their own arguments, where case can matter, so only the dashes change.
    // For other commands the parameter name is lowered but not its value: -Path:Foo becomes
    // -path:Foo.
    return isNativePowerShellProgram(name)
      ? dashed
      : dashed.replace(/^-[a-z][a-z\d]*(?=:|$)/i, (parameter) => parameter.toLowerCase());
  });
  return [name, ...words];
}
