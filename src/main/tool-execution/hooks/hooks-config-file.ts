/*
 * Reads `hooks.json` and computes the one hash by which it is trusted. The hash starts with the
 * raw bytes of the document and then takes in the path and content of each script named by the
 * accepted entries. The same pass resolves the commands and records the scripts' digests, so
 * entries and hash come from one reading.
 */
import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { sha256Hex } from '../../files/digest.ts';
import { createLogger } from '../../logging/logger.ts';
import { readScript, resolveHookCommand } from './hook-command.ts';
import { defaultHooksDir } from './hook-folder.ts';
import { type ParsedHooksConfig, parseHooksConfig } from './hooks-config.ts';

const log = createLogger('script-hooks');

export const HOOKS_CONFIG_NAME = 'hooks.json';

export interface HookConfigFile extends ParsedHooksConfig {
  readonly path: string;
  readonly exists: boolean;
  /** Changes with the document and with every script that it names. */
  readonly trustHash: string | null;
}

export function hookConfigTrustHash(path: string = join(defaultHooksDir(), HOOKS_CONFIG_NAME)): HookConfigFile {
  // A null `trustHash` tells callers that there is nothing to trust; an unreadable file is
  // reported in the same way.
  const nothing = { path, exists: false, entries: [], warnings: [], errors: [], trustHash: null };
  if (!existsSync(path)) return nothing;
  let bytes: Buffer;
  try {
    bytes = readFileSync(path);
  } catch (error) {
    log.warn('hook-config-trust: read failed %s: %s', path, errorMessageOf(error));
    return nothing;
  }
  let document: unknown;
  try {
    document = JSON.parse(bytes.toString('utf8'));
  } catch (error) {
    const message = errorMessageOf(error);
    log.warn('hook-config-trust: JSON parse failed %s: %s', path, message);
    const errors = [`hooks.json: not valid JSON — ${message}`];
    // A broken document still gets a hash, so it appears in the trust diff together with its error
    // instead of vanishing.
    return { ...nothing, exists: true, errors, trustHash: sha256Hex(bytes) };
  }
  const { entries, warnings, errors } = parseHooksConfig(document);
  const hash = createHash('sha256').update(bytes);
  const resolved = entries.map((entry) => {
    // Script paths are resolved against the document's own folder, not the working directory of
    // the program.
    const { command, scripts } = resolveHookCommand(entry.command, dirname(path));
    const files = scripts.map((script) => {
      const content = readScript(script);
      // NUL marks off path and content. A missing script adds a marker, so creating it later
      // changes the hash and the trust has to be given anew.
      hash.update(`\0${script}\0`).update(content ?? '<missing-script>');
      return { path: script, sha256: content && sha256Hex(content) };
    });
    return { ...entry, command, files, configPath: path };
  });
  return { path, exists: true, entries: resolved, warnings, errors, trustHash: hash.digest('hex') };
}
