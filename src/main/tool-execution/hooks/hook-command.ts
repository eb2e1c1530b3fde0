import { readFileSync, statSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { sha256Hex } from '../../files/digest.ts';

// A command runs with the user's rights, so what was accepted is not its name but the contents of the scripts in it.

export interface AcceptedFile {
  readonly path: string;
  /** Absent when there was none to read. */
  readonly sha256: string | undefined;
}

const SCRIPT_NAME = /\.(?:sh|bash|zsh|[cm]?[jt]s|py|rb|pl|php|lua|ps1|cmd|bat|exe)$/i;
const isPath = (word: string) => /[/\\]/.test(word) && !/^[a-z][a-z\d+.-]*:\/\//i.test(word);

/** No shell ever sees the text: quotes group words, and nothing is expanded. */
export function splitCommandText(text: string): string[] | undefined {
  const words: string[] = [];
  const pattern = /\s*((?:[^\s"'\\]|\\[^]|'[^']*'|"(?:[^"\\]|\\[^])*")+)\s*/y;
  while (pattern.lastIndex < text.length) {
    const word = pattern.exec(text)?.[1];
    if (word === undefined) return undefined;
    words.push(
      word.replace(
        /\\([^])|'([^']*)'|"((?:[^"\\]|\\[^])*)"/g,
        (_, escaped?: string, plain?: string, quoted?: string) =>
          escaped ?? plain ?? quoted!.replace(/\\(["\\$`])/g, '$1'),
      ),
    );
  }
  return words;
}

/** The words that name files on this machine, by their places in the command. */
function localScripts(command: readonly string[]): number[] {
  const firstOperand = command.findIndex((word, index) => index > 0 && !word.startsWith('-'));
  const isScript = (word: string, index: number) => {
    if (index === 0) return isPath(word);
    if (word.startsWith('-')) return false;
    return (SCRIPT_NAME.test(word) && !word.includes('://')) || (index === firstOperand && isPath(word));
  };
  return command.flatMap((word, index) => (isScript(word, index) ? [index] : []));
}

export const namesLocalScript = (command: readonly string[]): boolean => localScripts(command).length > 0;

/** A relative name means the folder of its configuration, wherever the agent works: no project can supply the script. */
export function resolveHookCommand(command: readonly string[], folder: string) {
  const scripts = localScripts(command);
  const resolved = command.map((word, index) => (scripts.includes(index) ? resolve(folder, word) : word));
  return { command: resolved, scripts: scripts.map((index) => resolved[index]!) };
}

/** Links are followed; what is no file could keep the reader waiting. */
export function readScript(path: string): Buffer | undefined {
  try {
    return statSync(path).isFile() ? readFileSync(path) : undefined;
  } catch {
    return undefined;
  }
}

export async function isStillAccepted({ path, sha256 }: AcceptedFile): Promise<boolean> {
  try {
    return (await stat(path)).isFile() ? sha256Hex(await readFile(path)) === sha256 : sha256 === undefined;
  } catch {
    return sha256 === undefined;
  }
}
