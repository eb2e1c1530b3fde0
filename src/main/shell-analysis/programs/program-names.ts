/** The last component of a program word: "/usr/bin/env" is "env". */
export const commandName = (word: string): string => word.slice(word.lastIndexOf('/') + 1);

export const hasPathSeparator = (word: string): boolean => word.includes('/');

/** The name by which a program is looked up in tables, whatever the platform calls its file. */
export const normalizedProgramName = (word: string): string =>
  word
    .slice(Math.max(word.lastIndexOf('/'), word.lastIndexOf('\\')) + 1)
    .toLowerCase()
    .replace(/\.exe$/, '');

/** Programs that go by several names. */
const aliases: Readonly<Record<string, string>> = {
  gcp: 'cp',
  gmv: 'mv',
  gsed: 'sed',
  gtar: 'tar',
  bsdtar: 'tar',
  gfind: 'find',
  ggrep: 'grep',
  egrep: 'grep',
  fgrep: 'grep',
  ginstall: 'install',
  gsort: 'sort',
  gdd: 'dd',
  nodejs: 'node',
};

export function aliasedProgramName(word: string): string {
  const name = normalizedProgramName(word);
  return Object.hasOwn(aliases, name) ? aliases[name]! : name;
}
