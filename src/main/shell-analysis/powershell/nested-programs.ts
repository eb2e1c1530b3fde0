// Program text that a command of PowerShell runs, and which commands of a text can be reached at all.
import { findEmbeddedPrograms, type ProgramArgument } from '../programs/embedded-programs.ts';
import type { EmbeddedProgram } from '../contracts.ts';
import { bindWrapperChain } from '../programs/wrapper-binding.ts';
import { powerShellLiteralValue } from './literal-values.ts';
import { makeStage, type PowerShellStage, withoutCallOperator } from './stage.ts';
import type { PowerShellStaticProgram } from './static-program.ts';
import {
  controlKeyword,
  isNamed,
  isWord,
  type ParserStage,
  type PowerShellGroup,
  type PowerShellPipeline,
  type PowerShellToken,
} from './tokens.ts';

const MAKES_SCRIPT = /^(?:\$ExecutionContext\.InvokeCommand\.InvokeScript|\[scriptblock\]::Create)$/i;

export function nestedStagePrograms(given: PowerShellStage): EmbeddedProgram[] {
  const [first, second] = given.command.tokens;
  const isCall = isNamed(first, '&') || isNamed(first, '.');
  // Here the operator stays, since the call runs the script that the expression makes and
  // findEmbeddedPrograms is to see both.
  const keepsCall = isCall && isWord(second) && MAKES_SCRIPT.test(second.raw);
  const stage = keepsCall ? given : withoutCallOperator(given);
  // A quoted word at the head without "&" is a string that PowerShell puts out, not a command that
  // it runs, so there is no program to look for.
  if (!isNamed(first, '&') && first?.kind === 'word' && first.quoted) return [];
  const words = stage.command.tokens.map(programArgument);
  const texts = words.every((word) => typeof word === 'string') ? words : undefined;
  // Wrappers are looked through only when every word is a known string. The words before `start`
  // are cut off for the search, and `start` is added to each index afterwards, so the result still
  // counts from the beginning of the stage.
  const { index = 0, ordinaryAsk } = texts ? bindWrapperChain(texts) : {};
  const start = ordinaryAsk === undefined ? index : 0;
  return findEmbeddedPrograms(words.slice(start), 'powershell', stage.raw.slice(start)).map((program) => ({
    ...program,
    index: program.index + start,
  }));
}

function programArgument(token: PowerShellToken): ProgramArgument {
  if (token.kind === 'group') return groupArgument(token);
  const { raw, quoted } = token;
  // The operators and the calls that make a script keep their own spelling, so that they can still
  // be recognised when no literal value exists for them.
  if (!quoted && (/^[&.,]$/.test(raw) || MAKES_SCRIPT.test(raw))) return raw;
  return powerShellLiteralValue(token);
}

function groupArgument({ open, body, raw }: PowerShellGroup): ProgramArgument {
  // The text between the braces, spaces included: "{ rm x }" becomes " rm x ".
  if (open === '{') return { kind: 'scriptblock', text: raw.replace(/^@?\{/, '').slice(0, -1) };
  const [only, ...others] = body;
  const [stage, ...more] = only?.stages ?? [];
  // A group has a known value only as one stage of one pipeline without an assignment; anything
  // more would have to be run first.
  if (!stage || others.length + more.length + only!.assign.length > 0) return undefined;
  const { tokens } = stage;
  if (isWord(tokens[0]) && MAKES_SCRIPT.test(tokens[0].raw)) {
    return { kind: 'expression', argv: tokens.map(programArgument) };
  }
  const values: string[] = [];
  for (const [index, token] of tokens.entries()) {
    // Values stand at even places and commas at odd ones: "@('a','b')" has three tokens and gives
    // "a" and "b". An even number of tokens means that a value is missing behind the last comma,
    // or that the group is malformed, and is refused below.
    if (index % 2 === 1) {
      if (!isNamed(token, ',')) return undefined;
      continue;
    }
    const value = powerShellLiteralValue(token);
    if (value === undefined) return undefined;
    values.push(value);
  }
  if (tokens.length % 2 === 0) return undefined;
  return open === '(' ? { kind: 'parenthesized', values } : values;
}

export interface ReachableStage {
  readonly stage: PowerShellStage;
  /** Only runs if something holds. */
  readonly conditional: boolean;
  /** Runs from where it is called. */
  readonly uncertainLocation?: true;
}

interface Definition {
  readonly body: PowerShellGroup;
  readonly names: readonly string[];
  isReached: boolean;
}

const plainName = (name: string) => name.replace(/^(?:global|script|local|private):/i, '').toLowerCase();

/**
 * Finds out which function bodies and stored blocks can run. gather() notes the calls and puts
 * definitions aside unread; settle() then opens those that are called. gather() must have seen the
 * whole text before settle() begins.
 */
class Reach {
  readonly definitions = new Map<PowerShellGroup, Definition>();
  readonly called = new Set<string>();
  /** Something is called whose name nobody knows: it may be any of them. */
  isOpen = false;

  gather(pipelines: readonly PowerShellPipeline[]): void {
    for (const { stages, assign } of pipelines) for (const stage of stages) this.#stage(stage, assign);
  }

  #stage(stage: ParserStage, assign: readonly string[]): void {
    const { tokens } = stage;
    const isCall = isNamed(tokens[0], '&') || isNamed(tokens[0], '.');
    const target = tokens[isCall ? 1 : 0];
    const name = target && powerShellLiteralValue(target);
    const variable = isWord(target) ? /^\$([\w:]+)$/.exec(target.raw)?.[1] : undefined;
    if (name !== undefined) this.called.add(plainName(name));
    else if (isCall && variable !== undefined) this.called.add(`$${variable.toLowerCase()}`);
    // "& $x" or "& (...)" may run any definition, so from here on all of them count as called. "&
    // { ... }" does not set this, because its block is in plain sight.
    if (isCall && name === undefined && target?.kind !== 'group') this.isOpen = true;
    if (isCall && target?.kind === 'group' && target.open !== '{') this.isOpen = true;
    const keyword = controlKeyword(stage);
    const isDefinition = keyword === 'function' || keyword === 'filter';
    for (const token of tokens) {
      if (token.kind === 'word') {
        for (const pipelines of token.nested) this.gather(pipelines);
      } else if (isDataBlock(stage, token)) continue;
      else if (token.open === '{' && (isDefinition || (assign.length > 0 && !isCall))) {
        // The body of a function goes under the function's name without its scope, a stored block
        // under "$" and each variable that it is assigned to. Neither is gathered yet, so calls
        // inside it count only once it is reached.
        const named =
          isDefinition && isWord(tokens[1]) ? [plainName(tokens[1].text)] : assign.map((each) => `$${each}`);
        this.definitions.set(token, { body: token, names: named, isReached: false });
      } else this.gather(token.body);
    }
  }

  settle(): void {
    // Repeats until a pass changes nothing, since a reached body may call what was passed over
    // before. If "b" is defined before "a", and only "a" is called and calls "b", the first pass
    // opens "a" and the second "b". Each definition is opened once, so functions that call each
    // other do not loop.
    for (let hasChanged = true; hasChanged;) {
      hasChanged = false;
      for (const definition of this.definitions.values()) {
        if (definition.isReached || !(this.isOpen || definition.names.some((name) => this.called.has(name)))) continue;
        definition.isReached = hasChanged = true;
        for (const name of definition.names) this.called.add(name);
        this.gather(definition.body.body);
      }
    }
  }
}

const isDataBlock = ({ tokens: [first] }: ParserStage, token: PowerShellToken) =>
  token.kind === 'group' && token.open === '{' && isNamed(first, 'write-output');

export function reachablePowerShellStages(
  pipelines: readonly PowerShellPipeline[],
  program: PowerShellStaticProgram,
): ReachableStage[] {
  const reach = new Reach();
  reach.gather(pipelines);
  reach.settle();
  // Keyed by the parser's own stage objects, so that a stage that the static program has already
  // worked out is used again; the others are made afresh in visit().
  const direct = new Map(program.stages.map((stage) => [stage.command, stage]));
  const found: ReachableStage[] = [];
  const visit = (inner: readonly PowerShellPipeline[], conditional: boolean, uncertain: boolean): void => {
    for (const { stages } of inner) {
      for (const [index, command] of stages.entries()) {
        const stage = direct.get(command) ?? makeStage(command, index > 0);
        found.push({ stage, conditional, ...(uncertain && { uncertainLocation: true }) });
        const isConditional = conditional || controlKeyword(command) !== undefined;
        for (const token of command.tokens) {
          if (token.kind === 'word') for (const each of token.nested) visit(each, conditional, uncertain);
          else if (!isDataBlock(command, token)) {
            const definition = reach.definitions.get(token);
            // Skips only a definition that was never reached; a group that is no definition gives
            // undefined here and is visited. A reached body runs where it is called and not where
            // it stands, hence the uncertain location for everything in it.
            if (definition?.isReached !== false)
              visit(token.body, isConditional, uncertain || definition !== undefined);
          }
        }
      }
    }
  };
  visit(pipelines, false, false);
  return found;
}
