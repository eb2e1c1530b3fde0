import { compareSemver } from '../../../shared/semver.ts';
import type { ToolRecord } from '../contracts.ts';
import { assertToolGovernanceShape, toolOwnerKey } from './tool-record.ts';

// The versions of all tools by name. A change of many tools is made on a copy, so that a refused one leaves no trace.
export type ToolVersions = Map<string, Map<string, ToolRecord>>;

export const copyVersions = (versions: ToolVersions): ToolVersions =>
  new Map([...versions].map(([name, held]) => [name, new Map(held)]));

export function addVersion(versions: ToolVersions, tool: ToolRecord): void {
  const { name, version } = tool;
  assertToolGovernanceShape(tool);
  const owner = toolOwnerKey(tool);
  const held = versions.get(name) ?? new Map<string, ToolRecord>();
  for (const other of held.values()) {
    const existing = toolOwnerKey(other);
    if (existing !== owner) {
      throw new Error(`Tool name collision: '${name}' already owned by ${existing}; cannot register ${owner}`);
    }
  }
  if (held.has(version)) throw new Error(`Tool already registered: ${name}@${version}`);
  held.set(version, tool);
  versions.set(name, held);
}

/** Answers the names that lost a version. */
export function removeVersions(versions: ToolVersions, isGone: (tool: ToolRecord) => boolean): string[] {
  const touched: string[] = [];
  for (const [name, held] of versions) {
    const gone = [...held.values()].filter(isGone);
    for (const { version } of gone) held.delete(version);
    if (gone.length > 0) touched.push(name);
    if (held.size === 0) versions.delete(name);
  }
  return touched;
}

/** The highest version of a name; of equal ones the first that came. */
export function highestVersion(held: Iterable<ToolRecord> = []): ToolRecord | undefined {
  let highest: ToolRecord | undefined;
  for (const tool of held) if (!highest || compareSemver(tool.version, highest.version) > 0) highest = tool;
  return highest;
}
