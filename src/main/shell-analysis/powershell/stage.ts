import { UNPROVEN_ARGV, type VerifiedArgvProof } from '../floor/argv-proof.ts';
import type { StaticArgv } from '../contracts.ts';
import { powerShellLiteralValue } from './literal-values.ts';
import type { ParserStage, PowerShellToken } from './tokens.ts';

/** One command that runs, with all that is known of its words. */
export interface PowerShellStage {
  readonly command: ParserStage;
  readonly argv: StaticArgv;
  /** As they read, also where their value is not known; absent for blocks. */
  readonly visible: StaticArgv;
  readonly raw: readonly string[];
  readonly name: string;
  readonly fedByPipeline: boolean;
  /** Which pipeline of the text it belongs to. */
  readonly pipelineId: number;
  readonly proof: VerifiedArgvProof;
  /** The words with patterns in places where nothing but a pattern can stand. */
  readonly permissionPatternArgv?: readonly string[];
}

const visibleText = (token: PowerShellToken) => (token.kind === 'word' ? token.text : undefined);

export function makeStage(
  command: ParserStage,
  fedByPipeline = false,
  pipelineId = -1,
  proof: VerifiedArgvProof = UNPROVEN_ARGV,
): PowerShellStage {
  const argv = command.tokens.map(powerShellLiteralValue);
  return {
    command,
    argv,
    visible: command.tokens.map(visibleText),
    raw: command.tokens.map(({ raw }) => raw),
    name: (argv[0] ?? '').toLowerCase(),
    fedByPipeline,
    pipelineId,
    proof,
  };
}

/** `& 'git' log` is `git log`. */
export function withoutCallOperator(stage: PowerShellStage): PowerShellStage {
  const { command, argv, visible, raw, proof, permissionPatternArgv } = stage;
  if (permissionPatternArgv) return { ...stage, argv: permissionPatternArgv };
  const [first] = command.tokens;
  if (first?.kind !== 'word' || first.quoted || first.text !== '&' || argv[1] === undefined) return stage;
  return {
    ...stage,
    command: { tokens: command.tokens.slice(1) },
    argv: argv.slice(1),
    visible: visible.slice(1),
    raw: raw.slice(1),
    name: argv[1].toLowerCase(),
    proof:
      proof.kind === 'literal-evaluation'
        ? { ...proof, payloadIndexes: proof.payloadIndexes.filter((index) => index > 0).map((index) => index - 1) }
        : proof,
  };
}

/** The words of a command as rules see them; nothing when it isn't one. */
export function visibleCommand(stage: PowerShellStage): string[] | undefined {
  const { argv, visible } = withoutCallOperator(stage);
  const words = argv.map((value, index) => value ?? visible[index] ?? '');
  return words[0] ? words : undefined;
}

const EVALUATED = new Set<number>();

/** Words that are program text, and are judged as such. */
export const payloadOf = ({ proof }: PowerShellStage): ReadonlySet<number> =>
  proof.kind === 'literal-evaluation' ? new Set(proof.payloadIndexes) : EVALUATED;

/** Typographic dashes are dashes to PowerShell, and typographic quotes are quotes. */
export const plainSigns = (text: string): string =>
  text
    .replace(/[\u2013-\u2015]/g, '-')
    .replace(/[\u2018-\u201b]/g, "'")
    .replace(/[\u201c-\u201e]/g, '"');
