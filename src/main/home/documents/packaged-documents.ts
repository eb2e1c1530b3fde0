import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { getHostResources } from '../../composition/host-resources.ts';
import { SHA256_HEX_PATTERN, sha256Hex } from '../../files/digest.ts';
import { AGENTS_DOC_NAME } from '../qor-home.ts';

// The documents that come with the application, each under the path that it gets in the home.
export const packagedDocumentPath = (relativePath: string): string =>
  join(getHostResources().resourcePath, 'home', relativePath);

export const REPLACEABLE_AGENTS_DOCS = `${AGENTS_DOC_NAME}.replaceable-sha256`;

/** Digests of earlier versions: a copy that has one of them was never edited. */
export function readReplaceableDigests(resource: string): ReadonlySet<string> {
  const lines = readFileSync(packagedDocumentPath(resource), 'utf8').split('\n');
  return new Set(lines.map((line) => line.trim()).filter((line) => SHA256_HEX_PATTERN.test(line)));
}

/** Whether a text is the agents document as some version of the application brought it. */
export function isPackagedAgentsDocument(text: string): boolean {
  const packaged = readFileSync(packagedDocumentPath(AGENTS_DOC_NAME), 'utf8');
  return text === packaged || readReplaceableDigests(REPLACEABLE_AGENTS_DOCS).has(sha256Hex(text));
}
