// What a word names in PowerShell, as far as that is known without the catalogue of its commands: nothing counts as a
// native program then, and the words stay unproven.
export const canonicalPowerShellName = (word: string): string => word.slice(word.lastIndexOf('\\') + 1).toLowerCase();

export const isNativePowerShellProgram = (_name: string): boolean => false;
