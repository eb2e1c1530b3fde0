/*
 * Checks the sandbox grants in an extension's manifest and names the folder for a principal's
 * temporary files. Validation goes from the outer object through both lists to each grant, and
 * stops at the first fault; the helpers return the end of a message, which the caller puts behind
 * the list and index. The folder name is worked out from the kind and id alone and shares no state
 * with the validation.
 */
import { isRecord } from '../../shared/is-record.ts';

// What an extension asks for beyond its own folders. Its users see the reasons, so there must be some.

export type PluginReadGrant =
  | { readonly kind: 'hostDirectory'; readonly segments: readonly [string]; readonly why: string }
  | PluginChosenGrant;

export interface PluginChosenGrant {
  readonly kind: 'userChosenDirectory';
  /** The setting of the extension that holds the folder. */
  readonly configKey: string;
  /**
   * Required and not blank: validation looks at it before anything else in a grant.
   */
  readonly why: string;
}

export interface PluginSandboxGrants {
  readonly read?: readonly PluginReadGrant[];
  readonly write?: readonly PluginChosenGrant[];
}

interface ManifestWithGrants {
  /**
   * Unknown on purpose of the checks below: manifest data has no shape that can be relied on until
   * it has been tested.
   */
  readonly sandbox?: unknown;
  readonly configSchema?: unknown;
  readonly config?: unknown;
}

const MAX_GRANTS = 8;
const MAX_REASON = 400;
const MAX_KEY = 128;

/** The first thing that is wrong, or nothing. `hostDirectories`: the folders that an extension can name. */
export function validatePluginSandboxGrants(
  manifest: ManifestWithGrants,
  hostDirectories: ReadonlySet<string>,
): string | undefined {
  const { sandbox } = manifest;
  if (sandbox === undefined) return undefined;
  if (!isRecord(sandbox) || !hasOnly(sandbox, ['read', 'write'])) {
    return 'sandbox must be an object with only read and write';
  }
  // `read` is gone through first, so with faults in both lists the one in `read` is reported.
  for (const list of ['read', 'write'] as const) {
    const grants = sandbox[list];
    if (grants === undefined) continue;
    // The text spells out the limit, so it has to change together with `MAX_GRANTS`.
    if (!Array.isArray(grants) || grants.length > MAX_GRANTS) return `sandbox.${list} must have at most 8 entries`;
    for (const [index, grant] of grants.entries()) {
      const fault = faultOf(grant, list, manifest, hostDirectories);
      // A bad reason in the second read grant gives `sandbox.read[1].why must have 1-400 non-blank
      // characters`.
      if (fault !== undefined) return `sandbox.${list}[${index}]${fault}`;
    }
  }
  return undefined;
}

function faultOf(
  grant: unknown,
  list: 'read' | 'write',
  manifest: ManifestWithGrants,
  hostDirectories: ReadonlySet<string>,
): string | undefined {
  const why = isRecord(grant) ? grant['why'] : undefined;
  // A grant that is no object is reported here too, as one without a reason. Blankness is judged
  // on the trimmed text but length on the whole, so surrounding spaces count towards the 400.
  if (!isRecord(grant) || typeof why !== 'string' || why.trim() === '' || why.length > MAX_REASON) {
    return '.why must have 1-400 non-blank characters';
  }
  if (grant['kind'] === 'hostDirectory') {
    if (list === 'write') return ': hostDirectory is read only';
    if (!hasOnly(grant, ['kind', 'segments', 'why'])) return ' has an unknown field';
    const { segments } = grant;
    // Exactly one segment, and it must be in the given set. A path of several segments is refused
    // even if its first one is known.
    const isNamed = Array.isArray(segments) && segments.length === 1 && hostDirectories.has(segments[0] as string);
    return isNamed ? undefined : '.segments does not name a host directory';
  }
  if (grant['kind'] !== 'userChosenDirectory' || !hasOnly(grant, ['kind', 'configKey', 'why'])) {
    return ' has an unknown grant kind or field';
  }
  return configFault(grant['configKey'], manifest);
}

function configFault(key: unknown, { configSchema, config }: ManifestWithGrants): string | undefined {
  // A missing or malformed schema counts as one without properties, so a key can still be found
  // among the configured values.
  const properties = isRecord(configSchema) && isRecord(configSchema['properties']) ? configSchema['properties'] : {};
  const values = isRecord(config) ? config : {};
  const isKey = typeof key === 'string' && key !== '' && key.length <= MAX_KEY;
  // `Object.hasOwn` keeps inherited names such as `toString` from passing as declared keys.
  if (!isKey || !(Object.hasOwn(properties, key) || Object.hasOwn(values, key))) {
    return '.configKey must name a declared config key';
  }
  const property = Object.hasOwn(properties, key) ? properties[key] : undefined;
  // The schema decides when it describes the key; only otherwise does the type of the configured
  // value count. A key declared as a number is refused even if its value happens to be a string.
  const isText =
    property === undefined ? typeof values[key] === 'string' : isRecord(property) && property['type'] === 'string';
  return isText ? undefined : '.configKey must name a string config key';
}

/**
 * Finds surplus keys only. That the needed ones are present is left to the checks on their values.
 */
const hasOnly = (record: object, keys: readonly string[]): boolean =>
  Object.keys(record).every((key) => keys.includes(key));

const PRINCIPAL_KINDS = ['plugin', 'mcp', 'hook'] as const;
/** Twice as many characters, and still the name of one folder. */
const MAX_PRINCIPAL_BYTES = 100;

/** The folder for the temporary files of one extension. No two of them share a name, whatever they are called. */
export function sandboxTempPrincipalDirName({ kind, id }: { readonly kind: string; readonly id: string }): string {
  if (!PRINCIPAL_KINDS.some((known) => known === kind)) {
    throw new Error(`sandbox temp: unknown principal kind ${JSON.stringify(kind)}`);
  }
  const bytes = Buffer.from(id, 'utf8');
  // Encoding replaces a lone surrogate with U+FFFD, so different malformed ids could end up with
  // the same bytes. Comparing the decoded text with the id refuses them.
  if (bytes.length === 0 || bytes.length > MAX_PRINCIPAL_BYTES || bytes.toString('utf8') !== id) {
    throw new Error(
      `sandbox temp: ${kind} id ${JSON.stringify(id)} cannot name a temp directory (empty, longer than ${MAX_PRINCIPAL_BYTES} UTF-8 bytes, or not well-formed text)`,
    );
  }
  // Hexadecimal keeps separators and dots out of the name, and ids that differ only in case stay
  // apart on file systems that ignore case: `A` gives 41, `a` gives 61. The longest `plugin` name
  // has 7 + 200 = 207 characters.
  return `${kind}-${bytes.toString('hex')}`;
}
