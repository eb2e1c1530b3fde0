import { resolve } from 'node:path';
import {
  getDottedFieldValue,
  resolveToolPathForPermission,
  selectDeclaredPathValues,
} from '../../shell-analysis/paths/declared-paths.ts';
import { isBrowserUrlToolName } from '../../browser/tabs/tool-names.ts';
import type { ToolPermissionIntent } from '../../permissions/contracts.ts';
import type { ToolInput, ToolRecord } from '../contracts.ts';

// What the rules about files, pages and servers are matched against. A rule that says "may edit src/" has to know which
// paths a call will write, whatever the tool calls its fields.

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** Every path that the input names, as it stands there. */
const declaredPathsOf = ({ pathFields = [] }: ToolRecord, input: ToolInput): string[] =>
  pathFields.flatMap((field) => selectDeclaredPathValues(input, field)).filter(isText);

export const targetsOf = (tool: ToolRecord, input: ToolInput, cwd: string): string[] => [
  ...new Set(declaredPathsOf(tool, input).map((path) => resolveToolPathForPermission(path, cwd))),
];

export function fileToolPermissionIntent(
  tool: ToolRecord,
  input: ToolInput,
  cwd: string,
): ToolPermissionIntent | undefined {
  const { name, source, category, pathFields = [], mcpServerId, mcpRuleIdentity } = tool;
  if (source === 'mcp' && mcpServerId) {
    const { tool: ownName = name, nonDestructive = false } = mcpRuleIdentity ?? {};
    return { kind: 'mcp', server: mcpServerId, tool: ownName, nonDestructive };
  }
  if (source !== 'builtin') return undefined;
  if (category === 'write' && pathFields.length > 0) {
    const paths = declaredPathsOf(tool, input);
    return { kind: 'edit', paths, pathEffects: paths.map((path) => pathEffectOf(tool, input, path, cwd)), cwd };
  }
  const { url } = input;
  if (!isText(url)) return undefined;
  if (name === 'web_fetch') return { kind: 'webfetch', url, privateNetwork: input['allowPrivateNetwork'] === true };
  return isBrowserUrlToolName(name) ? { kind: 'webfetch', url, requiresSiteApproval: true } : undefined;
}

/** Tools that bring something from one place to another: they only read the first. */
const READ_FIELDS: Readonly<Record<string, string>> = { copy_path: 'sourcePath', extract_archive: 'archivePath' };

function pathEffectOf(tool: ToolRecord, input: ToolInput, path: string, cwd: string): 'read' | 'write' {
  const readField = tool.source === 'builtin' ? READ_FIELDS[tool.name] : undefined;
  if (!readField) return tool.category === 'read' ? 'read' : 'write';
  const isSame = (field: string) => {
    const value = getDottedFieldValue(input, field);
    return isText(value) && resolve(cwd, value) === resolve(cwd, path);
  };
  return !isSame('destinationPath') && isSame(readField) ? 'read' : 'write';
}
