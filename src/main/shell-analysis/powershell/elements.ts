// The arguments of a command, as PowerShell's own parser reports them.

export type PowerShellValue =
  | { readonly kind: 'literal'; readonly value: string }
  /** Not known before the command runs. */
  | { readonly kind: 'dynamic' };

export interface PowerShellParameter {
  readonly kind: 'parameter';
  /** Without its dash. */
  readonly name: string;
  /** Written behind a colon. */
  readonly argument?: PowerShellValue;
}

export type PowerShellElement = PowerShellValue | PowerShellParameter;

/** What a program that is no part of PowerShell would be given. */
export function nativeWord(element: PowerShellElement): string | undefined {
  if (element.kind === 'parameter') return `-${element.name}${element.argument ? ':' : ''}`;
  return element.kind === 'literal' ? element.value : undefined;
}

/** PowerShell takes the beginning of a parameter for the whole. */
export function isPowerShellParameterPrefix({ name }: PowerShellParameter, full: string, shortest = 1): boolean {
  return name.length >= shortest && full.startsWith(name.toLowerCase());
}

export const isPowerShellSwitchEnabled = ({ argument }: PowerShellParameter): boolean =>
  argument?.kind !== 'literal' || argument.value.toLowerCase() !== 'false';
