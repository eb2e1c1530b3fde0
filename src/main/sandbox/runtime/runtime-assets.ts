import { realpathSync, statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { createLogger } from '../../logging/logger.ts';

// Programs that the sandbox runtime brings along. They are run or loaded by path, so each is looked for before it is named.

const log = createLogger('sandbox');

const HELPER_FOLDERS: Readonly<Record<string, string>> = { x64: 'x64', arm64: 'arm64' };

const packages = createRequire(import.meta.url);

const vendored = (...names: string[]): string =>
  join(dirname(packages.resolve('@anthropic-ai/sandbox-runtime')), '..', 'vendor', ...names);

/** It keeps commands from the sockets of other programs. */
export function getVendoredApplySeccompPath(): string | undefined {
  const folder = HELPER_FOLDERS[process.arch];
  if (process.platform !== 'linux' || !folder) return undefined;
  const path = vendored('seccomp', folder, 'apply-seccomp');
  try {
    const real = realpathSync(path);
    if (statSync(real).isFile()) return real;
    log.warn('not a file: %s', real);
  } catch (error) {
    log.warn('unreadable (%s): %s', (error as NodeJS.ErrnoException).code ?? 'error', path);
  }
  return undefined;
}

/** Programs of the JVM know nothing of proxies that want a name and a password. */
export function getVendoredJavaProxyAgentJarPath(): string {
  const path = vendored('java-proxy-agent', 'srt-proxy-agent.jar');
  const status = statSync(path, { throwIfNoEntry: false });
  if (status?.isFile() && status.size > 0) return path;
  throw new Error('[sandbox-java-agent-unavailable] Packaged JVM proxy agent is missing or invalid');
}
