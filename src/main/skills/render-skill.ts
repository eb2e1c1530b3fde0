/*
 * Turns a skill into the fenced text that a model receives: an opening tag with the name and, for
 * a skill on disk, its folder, then the body, then a bounded list of its other files. The body is
 * passed through neutralizeFenceClose under the same fence name that the tags use. Of the other
 * files it gives paths and sizes, not contents.
 */
import { dirname } from 'node:path';
import { neutralizeFenceClose } from '../../shared/fence-text.ts';
import { SKILL_DOCUMENT, type SkillDocument } from './skill-document.ts';

const FENCE = 'qor-skill';
const RESOURCE_LIST_CHARS = 4_000;

const ESCAPES: Readonly<Record<string, string>> = { '&': '&amp;', '"': '&quot;', '<': '&lt;', '>': '&gt;' };
/**
 * One pass over the original characters, so the & that an escape brings in is not escaped again:
 * a<b becomes a&lt;b. Line breaks turn into spaces, which keeps the tag on one line.
 */
const attribute = (name: string, value: string): string =>
  ` ${name}="${value.replace(/[&"<>]/g, (character) => ESCAPES[character]!).replace(/\s+/g, ' ')}"`;

/** A skill as a model reads it. */
export function renderSkillForModel({ name, body, resources, filePath, approvalKey }: SkillDocument): string {
  // Programs that a skill brings are run from its folder. What is kept in memory has none.
  const base = approvalKey === undefined && filePath.endsWith(SKILL_DOCUMENT) ? dirname(filePath) : undefined;
  return [
    `<${FENCE}${attribute('name', name)}${base === undefined ? '' : attribute('base', base)}>`,
    neutralizeFenceClose(body, FENCE),
    ...resourceLines(resources),
    `</${FENCE}>`,
  ].join('\n');
}

function resourceLines(resources: SkillDocument['resources']): string[] {
  const listed: string[] = [];
  let left = RESOURCE_LIST_CHARS;
  for (const { path, bytes } of resources) {
    const line = `- ${path} (${bytes} bytes)`;
    // A line that is too long for the rest is passed over and does not end the list, so a shorter
    // one further on may still fit. The passed ones are counted in the closing line.
    if (line.length > left) continue;
    left -= line.length;
    listed.push(line);
  }
  if (listed.length === 0) return [];
  const omitted = resources.length - listed.length;
  const rest = omitted > 0 ? [`- …and ${omitted} more (not listed)`] : [];
  return ['', 'bundled resources (fetch with skill_read):', ...listed, ...rest];
}
