import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { mainDir } from '../host-resources/runtime-paths.ts';

/** The entry of a child process: beside the module that starts it, and in a build beside that of the host. */
export const childScriptPath = (name: string, moduleUrl: string): string =>
  moduleUrl.endsWith('.ts') ? fileURLToPath(new URL(`${name}.ts`, moduleUrl)) : join(mainDir, `${name}.cjs`);
