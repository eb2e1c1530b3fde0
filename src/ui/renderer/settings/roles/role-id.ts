const LETTERS = '0123456789abcdefghijklmnopqrstuvwxyz';

/** A new id from the name of a role, with a tail that keeps roles of one name apart. */
export function newRoleId(name: string): string {
  const stem = name
    .toLowerCase()
    .replace(/[^a-z0-9\s-]/g, '')
    .replace(/\s+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 40);
  const tail = [...crypto.getRandomValues(new Uint8Array(4))].map((byte) => LETTERS[byte % LETTERS.length]).join('');
  return `${stem || 'persona'}-${tail}`;
}
