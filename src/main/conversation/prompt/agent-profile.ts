import { definedFields } from '../../../shared/defined-fields.ts';
import type { FrontMatter } from './front-matter.ts';

/** Somebody whom an agent can hand a task to: instructions, and the tools that go with them. */
export interface AgentProfile {
  name: string;
  description: string;
  sourceTools: string[];
  triggers: string[];
  model?: string;
  mode?: string;
  body: string;
  filePath: string;
}

export const PROFILE_DOCUMENT = 'AGENTS.md';
export const MAX_PROFILE_BODY_BYTES = 64 * 1024;

/** In any language, but nothing that leads out of a folder. */
const NAME = /^[\p{L}\p{N}][\p{L}\p{M}\p{N}._-]{0,79}$/u;

export const isAllowedName = (name: string): boolean => NAME.test(name);

export function profileOf({ fields, body }: FrontMatter, name: string, filePath: string): AgentProfile {
  return {
    name,
    description: textOf(fields.description) ?? '',
    sourceTools: listOf(fields.tools).filter(isAllowedName),
    triggers: listOf(fields.triggers),
    ...definedFields({ model: textOf(fields.model), mode: textOf(fields.mode) }),
    body: body.trim(),
    filePath,
  };
}

export const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' && value.trim() !== '' ? value.trim() : undefined;

/** A YAML list, or one line with commas. */
export function listOf(value: unknown): string[] {
  const items: unknown[] = typeof value === 'string' ? value.split(',') : Array.isArray(value) ? value : [];
  return items.flatMap((item) => textOf(item) ?? []);
}
