import { projectBasename } from '../../../../shared/project-names.ts';

/** Names a project in test ids: its folder's name, and a few digits that tell folders of one name apart. */
export function projectSlug(root: string): string {
  const name = projectBasename(root)
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '');
  let hash = 0;
  for (const character of root) hash = (Math.imul(hash, 31) + character.codePointAt(0)!) | 0;
  return `${name || 'root'}-${(hash >>> 0).toString(36).slice(0, 4)}`;
}

/** The first letters of the first two words of a name, else its first two. */
export function projectInitials(name: string): string {
  const words = name.match(/[\p{L}\p{N}]+/gu) ?? [];
  const letters = words.length > 1 ? words.slice(0, 2).map(firstOf) : Array.from(words[0] ?? name).slice(0, 2);
  return letters.join('').toLocaleUpperCase();
}

const firstOf = (word: string) => Array.from(word)[0]!;
