/*
 * Reads the machine-wide policy file and returns the service origin it sets, or undefined when the
 * file or its `service` entry is absent. Every other problem is thrown, so a broken policy is
 * never mistaken for none.
 */
import { readFile } from 'node:fs/promises';
import { errorMessageOf } from '../../shared/error-message.ts';
import { hasExactKeys, isRecord } from '../../shared/is-record.ts';
import { parseStrictJsonText } from '../../shared/strict-json.ts';
import { ServiceClientError, validateServiceOrigin } from './service-origin.ts';

/** What whoever administers the machine decides for all of its users. Only they can write it. */
function systemPolicyFile(platform: NodeJS.Platform = process.platform): string {
  if (platform === 'darwin') return '/Library/Application Support/Qor/policy.json';
  return platform === 'win32' ? 'C:\\ProgramData\\Qor\\policy.json' : '/etc/qor/policy.json';
}

/**
 * Bounds handed to the strict parser. Its complaints come back through `fail`, which must throw,
 * and the caller puts the file's path in front.
 */
const LIMITS = {
  maxDepth: 32,
  maxNodes: 100_000,
  forbiddenKeys: new Set(['__proto__', 'prototype', 'constructor']),
  fail(reason: string, offset: number): never {
    throw new Error(`${reason} at ${offset}`);
  },
};

/** The origin of the service that this machine is to use, if the policy names one. */
export async function readServicePolicyBase(path: string = systemPolicyFile()): Promise<string | undefined> {
  let text: string;
  try {
    text = await readFile(path, 'utf8');
  } catch (error) {
    // ENOTDIR means that a parent in the path is not a folder, so there is no file either. A file
    // that exists but may not be read still raises its error.
    if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return undefined;
    throw error;
  }
  let policy: unknown;
  try {
    policy = parseStrictJsonText(text, LIMITS);
  } catch (error) {
    throw new ServiceClientError(`${path}: ${errorMessageOf(error)}`);
  }
  if (!isRecord(policy)) throw new ServiceClientError(`${path}: the policy file must be a JSON object`);
  const { service } = policy;
  // Other top-level keys are ignored, whereas `service` itself must hold `baseUrl` and no more.
  if (service === undefined) return undefined;
  if (!isRecord(service) || !hasExactKeys(service, ['baseUrl']) || typeof service.baseUrl !== 'string') {
    throw new ServiceClientError(`${path}: service must be {"baseUrl": "https://..."} and nothing else`);
  }
  // No rules are passed, so plain http to a loopback host is refused here even when the client
  // allows it.
  return validateServiceOrigin(service.baseUrl);
}
