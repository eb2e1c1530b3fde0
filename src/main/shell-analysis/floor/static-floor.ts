// What can be said of a command line from its words alone: whether it touches a secret or sends file data away, and
// whether everything that it does can be proven.
import { verifiedArgvProof } from './argv-proof.ts';
import { findCommandHeads, possibleHeads } from '../programs/command-heads.ts';
import type { ShellCommandStatement, ShellRedirect, ShellStatement, ShellWord } from '../syntax/command-model.ts';
import { stripCommandWrappers } from '../programs/command-wrappers.ts';
import type { AnalysisBudget, FloorSideFacts, PreparedShellCommand, StaticFloorResult } from '../contracts.ts';
import { findEmbeddedPrograms } from '../programs/embedded-programs.ts';
import { ShellFloorContext } from './floor-context.ts';
import { ANALYSIS_LIMIT_REASON, ANALYSIS_LIMITS, RUNTIME_EVALUATION_REASON } from '../limits.ts';
import { checkPowerShellArguments } from '../powershell/invocation.ts';
import { isOverLongCommand, prepareFloorCommand } from '../prepared-command.ts';
import { normalizedProgramName } from '../programs/program-names.ts';
import { findSensitiveTraversal } from '../paths/recursive-traversal.ts';
import { sensitiveTokenHit } from './sensitive-tokens.ts';
import { isAnalysisLimitError, ShellAnalysisError } from '../shell-analysis-error.ts';
import { wordStaticValue } from '../syntax/shell-words.ts';
import { FILE_READERS, scanArgvTransports } from './transports.ts';
import { resolveVerifiedArgv } from './verified-argv.ts';
import { nestedStatements } from '../syntax/nested-statements.ts';

/**
 * Embedded PowerShell text goes through a function handed in by the caller, so the Bash walk does
 * not import that analysis. The budget passed along is the one the outer command draws on.
 */
export type PowerShellFloor = (command: string, cwd: string | undefined, budget: AnalysisBudget) => StaticFloorResult;

/**
 * Findings gathered for one part of the line and filled in place. The text fields are set with
 * `??=`, so the first finding or reason stands and later ones do not replace it.
 */
export interface FloorFacts {
  sensitive: string | null;
  exfiltration: string | null;
  network: boolean;
  readsPath: boolean;
  commandCount: number;
  unproven?: string;
  changesState?: boolean;
  socketWrite?: boolean;
  exactLiteralEvaluation?: boolean;
}

const newFacts = (commandCount = 0): FloorFacts => ({
  sensitive: null,
  exfiltration: null,
  network: false,
  readsPath: false,
  commandCount,
});

/**
 * Folds a nested result into its parent: the first text wins, the flags are joined by "or", and
 * the counts add up. `exactLiteralEvaluation` is left behind on purpose of scope: it holds for a
 * command standing alone, and anything merged has a statement around it.
 */
function merge(parent: FloorFacts, child: FloorFacts): void {
  parent.sensitive ??= child.sensitive;
  parent.exfiltration ??= child.exfiltration;
  if (child.unproven) parent.unproven ??= child.unproven;
  parent.network ||= child.network;
  parent.readsPath ||= child.readsPath;
  parent.changesState ||= child.changesState ?? false;
  parent.socketWrite ||= child.socketWrite ?? false;
  parent.commandCount += child.commandCount;
}

/**
 * Keyed by the identity of the result object. A copy of a result therefore has no entry and gets
 * the fallback below, which assumes that state was changed.
 */
const sideFacts = new WeakMap<StaticFloorResult, FloorSideFacts>();

/** What travels with a result to the analysis around it. */
export const floorSideFacts = (result: StaticFloorResult): FloorSideFacts =>
  sideFacts.get(result) ?? { network: false, readsPath: false, changesState: true };

/**
 * Facts left out here are recorded as false, unlike a result that was never recorded, which reads
 * as changing state. The same object comes back, so the call can wrap a return value.
 */
export function withSideFacts(result: StaticFloorResult, facts: Partial<FloorSideFacts>): StaticFloorResult {
  const { network = false, readsPath = false, changesState = false } = facts;
  sideFacts.set(result, { network, readsPath, changesState });
  return result;
}

export const limitedFloor = (): StaticFloorResult => ({
  outcome: 'unproven',
  sensitive: null,
  exfiltration: null,
  ordinaryAsk: ANALYSIS_LIMIT_REASON,
  analysisLimited: true,
});

/**
 * Both a host and a port segment must follow and nothing after them: `/dev/tcp/host/80` matches,
 * `/dev/tcp/host` does not.
 */
const SOCKET = /^\/dev\/(?:tcp|udp)\/[^/]+\/[^/]+$/;
const UNPARSED_BODY =
  /\b(?:curl|wget)\b[^|;&\n]*\s(?:-[A-Za-z]*[dFHT]\s*['"]?[^\s'"]*@|-[A-Za-z]*T\s|--(?:data|json|form|header)\S*[\s=]['"]?[^\s'"]*@|--up\S*[\s=]|--(?:post|body)-f)/;
/**
 * A quoted run stays one token with its quotes, and elsewhere blanks and shell operators divide:
 * `cat "a b">c` gives `cat`, `"a b"` and `c`.
 */
const TOKENS = /"[^"\n]*"|'[^'\n]*'|[^\s;|&()<>]+/g;

/**
 * Walks one syntax tree. The walker's own fields do not change, but the context and the token
 * counter they point to are shared with nested programs, so path doubts and costs found deep
 * inside reach the outermost result.
 */
class FloorWalk {
  readonly #cwd: string | undefined;
  readonly #context: ShellFloorContext;
  readonly #budget: AnalysisBudget;
  readonly #powerShellFloor: PowerShellFloor;

  constructor(
    cwd: string | undefined,
    context: ShellFloorContext,
    budget: AnalysisBudget,
    powerShellFloor: PowerShellFloor,
  ) {
    this.#cwd = cwd;
    this.#context = context;
    this.#budget = budget;
    this.#powerShellFloor = powerShellFloor;
  }

  /**
   * `single` is true only when the caller says that this statement is the whole program. Nested
   * statements are walked with false, so a command inside a pipeline or a loop cannot count as an
   * exact literal evaluation.
   */
  statement(statement: ShellStatement, single: boolean): FloorFacts {
    this.#context.visits.staticNodes++;
    if (statement.kind === 'command') return this.command(statement, single);
    const facts = newFacts();
    const take = (...children: ShellStatement[]) => {
      for (const child of children) merge(facts, this.statement(child, false));
    };
    // For bodies whose running, repetition or timing the words do not settle. Their findings still
    // count, and a more exact reason from a child is kept because the general one is added last.
    const takeUnproven = (...children: ShellStatement[]) => {
      take(...children);
      facts.unproven ??= RUNTIME_EVALUATION_REASON;
    };
    switch (statement.kind) {
      case 'pipeline':
        for (const stage of statement.statements) {
          const next = this.statement(stage, false);
          // Each stage is compared with the stages before it, and merged only afterwards. In `cat
          // a | curl -T - u` the read is already known when the network stage arrives; in `curl u
          // | cat a` it is not, so that order is no finding.
          if (facts.readsPath && (next.network || next.socketWrite))
            next.exfiltration ??= 'network command fed from a file';
          merge(facts, next);
        }
        break;
      case 'sequence':
      case 'and':
      case 'or':
      case 'negate':
        take(...nestedStatements(statement));
        break;
      case 'redirected':
        for (const redirect of statement.redirects) this.redirect(redirect, facts);
        take(statement.body);
        // Checked after both the redirects and the body, because each may supply one half: in `{
        // cat a; } > /dev/tcp/h/80` the redirect opens the socket and the body reads the file.
        if (facts.socketWrite && facts.readsPath) facts.exfiltration ??= 'network command reads a file';
        break;
      case 'for':
        for (const word of statement.values ?? []) this.#word(word, facts);
        takeUnproven(statement.body);
        break;
      case 'while':
      case 'if':
      case 'subshell':
      case 'background':
      case 'function':
        takeUnproven(...nestedStatements(statement));
        break;
      case 'unsupported':
        // Set before the inner body is walked, so the parser's reason is the one reported. The
        // body and redirects that could be read are still searched for secrets and transfers.
        facts.unproven = statement.reason;
        if (!statement.redirected) break;
        for (const redirect of statement.redirected.redirects) this.redirect(redirect, facts);
        take(statement.redirected.body);
        break;
    }
    return facts;
  }

  /** Secrets that a word may name, and what runs inside it. */
  #word(word: ShellWord, facts: FloorFacts): void {
    // The raw source is tested, quotes included, so a word can give a hit even when part of it has
    // no static value.
    facts.sensitive ??= sensitiveTokenHit(word.source.raw, this.#cwd, this.#context);
    for (const part of word.parts) {
      // Commands in a substitution keep their findings but are not counted: `touch $(pwd)` remains
      // one command for the check on several commands in `computeFloor`.
      if (part.kind === 'substitution') merge(facts, { ...this.statement(part.body, false), commandCount: 0 });
      else if (part.kind === 'parameter-choice') this.#word(part.operand, facts);
    }
  }

  /**
   * Adds to the given facts rather than returning its own, since one command or block may have
   * several redirects that must be judged together with its words.
   */
  redirect(redirect: ShellRedirect, facts: FloorFacts): void {
    const { target, data, effect } = redirect;
    if (target) {
      this.#word(target, facts);
      if (SOCKET.test(wordStaticValue(target) ?? '')) {
        // opening the connection is enough, in whichever direction
        if (effect === 'write') facts.socketWrite = true;
        facts.network = true;
        facts.unproven ??= RUNTIME_EVALUATION_REASON;
      }
    }
    // An unquoted here-document is expanded by the shell, so text without a static value may run
    // something. With a quoted delimiter the text is taken as it stands and needs no search.
    if (data && !redirect.heredocQuoted && wordStaticValue(data) === undefined) {
      // Text made of literal parts alone runs nothing, so it does not spoil the proof even though
      // no static value could be given for it.
      const isData = data.parts.every(({ kind }) => kind === 'literal' || kind === 'unicode-escaped');
      if (!isData) facts.unproven ??= RUNTIME_EVALUATION_REASON;
      this.#word(data, facts);
    }
    if (effect === 'read' && target) facts.readsPath = true;
    // A redirect to another descriptor, as in `2>&1`, writes no file of its own and so leaves the
    // state unchanged.
    if (effect === 'write' && !redirect.descriptor) facts.changesState = true;
  }

  /**
   * The order matters here: the proof is judged before its own kind marks the command unproven,
   * embedded programs are read before the path flag is saved, and their flags are joined only
   * after they were compared with those of the command.
   */
  command(statement: ShellCommandStatement, single: boolean): FloorFacts {
    const facts = newFacts(1);
    // `values`, `raw` and `statement.words` share their positions, with undefined for a word known
    // only at run time. Payload and head indexes refer to these positions, so no entry may be
    // dropped.
    const values = statement.words.map((word) => wordStaticValue(word));
    const raw = statement.words.map((word) => word.source.raw);
    const unprovenBy = (holds: boolean) => {
      if (holds) facts.unproven ??= RUNTIME_EVALUATION_REASON;
    };
    unprovenBy(values.includes(undefined));
    for (const { value, elements = [] } of statement.assignments) {
      for (const word of [value, ...elements]) this.#word(word, facts);
    }
    // An assignment leaves the command unproven even when its value is plain, as in `A=1 ls`.
    unprovenBy(statement.assignments.length > 0);
    for (const redirect of statement.redirects) this.redirect(redirect, facts);

    // A proof already attached to the statement is used as it is. Otherwise the words are resolved
    // here, and that work is added to the visit counters.
    const proof = verifiedArgvProof(statement) ?? resolveVerifiedArgv(values, 'bash', raw, this.#context.visits);
    const payload = new Set(proof.kind === 'literal-evaluation' ? proof.payloadIndexes : []);
    if (proof.kind === 'static-complete' && proof.changesState) facts.changesState = true;
    if (proof.kind === 'literal-evaluation') {
      // Must come before the next `unprovenBy`, which marks a literal evaluation unproven in any
      // case. Asked later, `facts.unproven` would be set each time and `eval ls` could never count
      // as exact.
      const isAlone = single && !facts.unproven && statement.redirects.length === 0;
      if (isAlone) facts.exactLiteralEvaluation = true;
    }
    // A statement with redirects or assignments but no words has no argument list to prove, so the
    // missing proof is not held against it.
    unprovenBy(proof.kind !== 'static-complete' && statement.words.length > 0);
    for (const [index, word] of statement.words.entries()) {
      // Words with a static value are examined by the transport scan below, so only the open ones
      // are opened up here to find substitutions.
      if (values[index] === undefined && !payload.has(index)) this.#word(word, facts);
    }
    const traversal = findSensitiveTraversal(values, this.#cwd ?? process.cwd(), this.#context.canonicalize);
    if (traversal) facts.sensitive ??= `${traversal.folder}/**`;
    const body = this.#embedded(statement, facts);
    // Saved after the embedded programs were read, so a doubt they raised survives. What is undone
    // for `echo` or `printf` is only a doubt raised by looking at their own words, which are
    // printed and not opened as paths.
    const unresolvedBefore = this.#context.unresolvedPath;
    const heads = findCommandHeads(values, this.#context);
    const scan = scanArgvTransports(values, this.#cwd, this.#context, payload, heads);
    facts.sensitive ??= scan.sensitive;
    facts.exfiltration ??= scan.exfiltration;
    facts.network ||= scan.network;
    facts.readsPath ||= scan.readsPath;
    if (proof.kind === 'static-complete' && proof.dataOnly) this.#context.unresolvedPath = unresolvedBefore;
    this.#feedsScript(statement, values, facts);

    const reader = possibleHeads(heads).find((index) => FILE_READERS.has(normalizedProgramName(values[index] ?? '')));
    // An unknown word after a program that reads files may be its file: in `cat "$f"` the reader
    // is at 0 and the open word at 1. Without a reader, `Infinity` makes the comparison fail for
    // every index.
    const hasOpenOperand = values.some(
      (value, i) => value === undefined && i > (reader ?? Infinity) && !payload.has(i),
    );
    facts.readsPath ||= hasOpenOperand;
    if (facts.socketWrite && facts.readsPath) facts.network = true;
    if (facts.network && facts.readsPath) facts.exfiltration ??= 'network command reads a file';
    // Looks for a link across the border between the command and its inner program, such as an
    // inner `cat a` under a socket redirect. The flags of the body are joined only below; joined
    // earlier, a body that reads in one command and uses the network in another would match by
    // itself.
    if ((facts.socketWrite && body.readsPath) || (facts.readsPath && body.network)) {
      facts.exfiltration ??= 'literal shell body connects file data to a network transport';
    }
    facts.network ||= body.network;
    facts.readsPath ||= body.readsPath;
    return facts;
  }

  /** File transfer programs take their orders from standard input as well. */
  #feedsScript(statement: ShellCommandStatement, values: readonly (string | undefined)[], facts: FloorFacts): void {
    const isFtp = values.some((value) => /^(?:s|l|t)?ftp$/.test(normalizedProgramName(value ?? '')));
    // The last redirect with text is taken, because a later redirect of the same input replaces an
    // earlier one.
    const data = isFtp ? statement.redirects.findLast((redirect) => redirect.data)?.data : undefined;
    if (!data) return;
    const orders = wordStaticValue(data);
    // Orders that are not known count as sending. Otherwise a line must begin with a sending
    // order: `put a` matches on any line of the text, `get a` does not.
    const sends = orders === undefined || /^\s*(?:m?put|reput|mirror\s+-\w*R|!|send|append)\b/im.test(orders);
    if (sends) facts.exfiltration ??= 'scripted transfer from a file';
  }

  /**
   * Secrets and transfers found inside go straight into `facts`. Network use and reading are
   * returned apart, so that `command` can tell which side of the border they came from.
   */
  #embedded(statement: ShellCommandStatement, facts: FloorFacts): Pick<FloorSideFacts, 'network' | 'readsPath'> {
    const effective = stripCommandWrappers(statement.words, statement.assignments);
    const words = effective.unsupported ? statement.words : effective.words;
    // Finds the text on standard input. The shell applies redirects from left to right, so the
    // last one for descriptor 0 decides; if that one names a file, there is no text to read here.
    const input = statement.redirects.findLast(
      ({ fileDescriptor, effect }) => fileDescriptor === 0 || (fileDescriptor === undefined && effect === 'read'),
    )?.data;
    const body = { network: false, readsPath: false };
    // The token counter is the same object, so all nested programs draw on one allowance, while
    // the depth is a fresh number that rises by one for each level.
    const budget = { tokens: this.#budget.tokens, depth: this.#budget.depth + 1 };
    let programs: ReturnType<typeof findEmbeddedPrograms>;
    try {
      programs = findEmbeddedPrograms(
        words.map((word) => wordStaticValue(word)),
        'bash',
        words.map((word) => word.source.raw),
        input && wordStaticValue(input),
      );
    } catch (error) {
      // A program that cannot be taken apart makes this command unproven and the walk goes on.
      // Errors of other kinds are passed on.
      if (!(error instanceof ShellAnalysisError)) throw error;
      facts.unproven ??= error.message;
      return body;
    }
    for (const { text, dialect } of programs) {
      const result =
        dialect === 'powershell'
          ? this.#powerShellFloor(text, this.#cwd, budget)
          : bashStaticFloor(text, this.#cwd, this.#context, budget, this.#powerShellFloor);
      // Thrown rather than stored, so that a limit reached inside ends the outer walk too and is
      // not reported as a complete look at the line.
      if (result.analysisLimited) throw new ShellAnalysisError(ANALYSIS_LIMIT_REASON);
      facts.sensitive ??= result.sensitive;
      facts.exfiltration ??= result.exfiltration;
      const { network, readsPath } = floorSideFacts(result);
      body.network ||= network;
      body.readsPath ||= readsPath;
    }
    return body;
  }
}

export function walkStatementFloor(
  statement: ShellStatement,
  cwd: string | undefined,
  context: ShellFloorContext,
  single: boolean,
  budget: AnalysisBudget,
  powerShellFloor: PowerShellFloor,
): FloorFacts {
  return new FloorWalk(cwd, context, budget, powerShellFloor).statement(statement, single);
}

/**
 * Enters at `command` directly, so the node counter of `statement` is not raised.
 */
export const simpleCommandFloor = (
  statement: ShellCommandStatement,
  cwd: string | undefined,
  context: ShellFloorContext,
  single: boolean,
  budget: AnalysisBudget,
  powerShellFloor: PowerShellFloor,
): FloorFacts => new FloorWalk(cwd, context, budget, powerShellFloor).command(statement, single);

/**
 * Works without the caller's budget or PowerShell analysis: tokens are counted from zero, and
 * PowerShell text inside the target comes back unproven. The two helpers are declared further
 * down, which works because they are read at the call and not while the module loads.
 */
export const applyRedirectFacts = (
  redirect: ShellRedirect,
  cwd: string | undefined,
  context: ShellFloorContext,
  facts: FloorFacts,
): void => new FloorWalk(cwd, context, newBudget(), unprovenFloor).redirect(redirect, facts);

/**
 * Builds a new counter at every call. A shared constant would let one analysis use up the
 * allowance of the next.
 */
const newBudget = (): AnalysisBudget => ({ tokens: { count: 0 }, depth: 0 });

/** For a text that nobody reads. */
const unprovenFloor: PowerShellFloor = () => ({
  outcome: 'unproven',
  sensitive: null,
  exfiltration: null,
  ordinaryAsk: RUNTIME_EVALUATION_REASON,
});

export function bashStaticFloor(
  command: string | PreparedShellCommand,
  cwd?: string,
  context: ShellFloorContext = new ShellFloorContext(),
  budget: AnalysisBudget = newBudget(),
  powerShellFloor: PowerShellFloor = unprovenFloor,
): StaticFloorResult {
  try {
    // Length and depth are tested before any parsing, so an overlong or deeply nested text costs
    // nothing more.
    if (isOverLongCommand(command) || budget.depth >= ANALYSIS_LIMITS.depth) return limitedFloor();
    const prepared = prepareFloorCommand(command);
    // Tokens are charged before the stored result is looked up, so a text repeated inside one line
    // uses up the budget each time.
    if (prepared.analysis.ok) budget.tokens.count += prepared.analysis.totalTokens;
    if (budget.tokens.count > ANALYSIS_LIMITS.tokens) return limitedFloor();
    // The working directory is part of the key because relative paths resolve against it. The
    // stored object is returned itself, which keeps its side facts within reach.
    const key = `static-floor\0${cwd ?? ''}`;
    const known = prepared.facts.get(key) as StaticFloorResult | undefined;
    const floor = known ?? computeFloor(prepared, cwd, context, budget, powerShellFloor);
    prepared.facts.set(key, floor);
    return floor;
  } catch (error) {
    if (!isAnalysisLimitError(error)) throw error;
    return limitedFloor();
  }
}

function computeFloor(
  { command, analysis }: PreparedShellCommand,
  cwd: string | undefined,
  context: ShellFloorContext,
  budget: AnalysisBudget,
  powerShellFloor: PowerShellFloor,
): StaticFloorResult {
  if (!analysis.ok) return unparsedFloor(command, analysis.reason, cwd, context);
  const { statements } = analysis.program;
  // A lone statement is walked without the program around it. Going through the program would
  // merge its facts and lose `exactLiteralEvaluation`.
  const only = statements.length === 1 ? statements[0]! : undefined;
  const facts = walkStatementFloor(
    only ?? analysis.program,
    cwd,
    context,
    only?.kind === 'command',
    budget,
    powerShellFloor,
  );
  let { unproven, exactLiteralEvaluation = false } = facts;
  if (context.unresolvedPath) {
    unproven ??= 'Shell path namespace is unresolved';
    exactLiteralEvaluation = false;
  }
  const encoded = checkPowerShellArguments([command]);
  // This reason replaces an earlier one instead of yielding to it, as it concerns the text of the
  // whole command.
  if (encoded) {
    unproven = encoded;
    exactLiteralEvaluation = false;
  }
  // A command that changes state may alter what another one meets: `rm a` can be complete alone,
  // but `rm a; ls b` counts two commands and becomes unproven.
  if (facts.commandCount > 1 && facts.changesState) unproven ??= RUNTIME_EVALUATION_REASON;
  const { sensitive } = facts;
  // A sensitive path and a network program anywhere in the same text are enough, even when no link
  // between the two was found.
  const exfiltration =
    facts.exfiltration ??
    (sensitive && facts.network ? `sensitive path (${sensitive}) with a network transport` : null);
  const result: StaticFloorResult = {
    outcome: sensitive || exfiltration ? 'visible-floor' : unproven ? 'unproven' : 'static-complete',
    sensitive,
    exfiltration,
    ...(unproven && { ordinaryAsk: unproven }),
    ...(exactLiteralEvaluation && { exactLiteralEvaluation: true }),
  };
  return withSideFacts(result, facts);
}

/** Even a text that cannot be parsed shows what it names. */
function unparsedFloor(
  command: string,
  reason: string,
  cwd: string | undefined,
  context: ShellFloorContext,
): StaticFloorResult {
  const tokens = command.match(TOKENS) ?? [];
  const sensitive = tokens.map((token) => sensitiveTokenHit(token, cwd, context)).find(Boolean) ?? null;
  const exfiltration = UNPARSED_BODY.test(command) ? 'curl/wget body from a file (unparsed)' : null;
  // The parser's failure arrives as plain text, so it is wrapped in an error to put it to the same
  // test as a thrown one.
  const isLimited = isAnalysisLimitError(new Error(reason));
  return {
    outcome: sensitive || exfiltration ? 'visible-floor' : 'unproven',
    sensitive,
    exfiltration,
    ordinaryAsk: isLimited ? ANALYSIS_LIMIT_REASON : reason,
    ...(isLimited && { analysisLimited: true }),
  };
}
