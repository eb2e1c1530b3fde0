import type { SecretDocumentStore } from '../secrets/secret-document-store.ts';

/**
 * Asked before a deletion: a machine that cannot encrypt refuses every change of the secrets, also where there is nothing
 * to delete. What cannot be told counts as stored.
 */
export async function storedKeys(
  secrets: Pick<SecretDocumentStore, 'has'>,
  keys: readonly string[],
): Promise<Set<string>> {
  const present = await Promise.all(keys.map((key) => secrets.has(key).catch(() => true)));
  return new Set(keys.filter((_key, index) => present[index]));
}
