/*
 * Picks the folder from the first source that is set: the argument, then QOR_USER_DATA_DIR, then
 * the custom of the platform.
 */
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { CodedError } from '../../shared/coded-error.ts';

export const USER_DATA_DIR = '--user-data-dir=';

const NAME = 'Qor';

/** Where this host keeps what belongs to the machine and not to the user's home of Qor. */
export function resolveHeadlessUserDataDir(
  args: readonly string[],
  environment: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): string {
  // The first match wins. "--user-data-dir=/a" gives "/a", while "--user-data-dir=" gives an empty
  // string, which is not undefined: it hides the environment variable and is refused below.
  const argument = args.find((text) => text.startsWith(USER_DATA_DIR))?.slice(USER_DATA_DIR.length);
  const given = argument ?? environment.QOR_USER_DATA_DIR;
  if (given === '') throw new CodedError('user-data-directory-empty');
  if (given !== undefined) return resolve(given);
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support', NAME);
  if (platform === 'win32') {
    if (!environment.APPDATA) throw new CodedError('user-data-directory-unavailable');
    return join(environment.APPDATA, NAME);
  }
  // An empty XDG_CONFIG_HOME counts as unset here, which gives .config/Qor in the user's home.
  return join(environment.XDG_CONFIG_HOME || join(homedir(), '.config'), NAME);
}
