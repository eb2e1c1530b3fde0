// PowerShell text, cut into what runs and what it is given.

export interface PowerShellWord {
  readonly kind: 'word';
  readonly raw: string;
  /** Behind the quotes. */
  readonly text: string;
  readonly quoted: boolean;
  /** What runs inside the word. */
  readonly nested: readonly (readonly PowerShellPipeline[])[];
  /** It stands glued to its neighbour, and both together are something else. */
  readonly adjacent: boolean;
  /** Why it cannot be literal. */
  readonly reason?: string;
}

export interface PowerShellGroup {
  readonly kind: 'group';
  readonly open: '{' | '(' | '@(';
  readonly body: readonly PowerShellPipeline[];
  readonly raw: string;
}

export type PowerShellToken = PowerShellWord | PowerShellGroup;

export interface ParserStage {
  readonly tokens: readonly PowerShellToken[];
}

export interface PowerShellPipeline {
  readonly stages: readonly ParserStage[];
  /** Variables that it gives a value, in lower case. */
  readonly assign: readonly string[];
  /** "+=" and its like. */
  readonly compound: boolean;
  /** What else it gives a value, as in a table of names and values. */
  readonly key?: string;
  readonly container?: true;
}

export const isWord = (token: PowerShellToken | undefined): token is PowerShellWord => token?.kind === 'word';

/** An unquoted word that reads so, in any letter case. */
export const isNamed = (token: PowerShellToken | undefined, text: string): boolean =>
  token?.kind === 'word' && !token.quoted && token.text.toLowerCase() === text;

const CONTROL = new Set(
  'if elseif else for foreach while do until switch try catch finally trap function filter param begin process end'.split(
    ' ',
  ),
);

/** The word of the language that a stage starts with. */
export function controlKeyword({ tokens: [first] }: ParserStage): string | undefined {
  const word = isWord(first) && !first.quoted ? first.text.toLowerCase() : '';
  return CONTROL.has(word) ? word : undefined;
}
