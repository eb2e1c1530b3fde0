import { randomBytes } from 'node:crypto';
import { PLUGIN_SIGN_IN_HOST, type PluginAuthCallback } from './deep-links.ts';

// Any web page can send the user back to a plugin with a code of its own choosing, and would so sign them in to an account
// that is not theirs. Only a sign-in that waits here gets a code, and only with the secret that its page was given.
declare module '../host-events/host-events.ts' {
  interface HostEvents {
    /** For the sign-in that waits. Plugins must not hear it: the code is that of one of them. */
    'plugin.auth.code.received': { pluginId: string; code: string };
  }
}

export interface ExpectedSignIn extends Disposable {
  readonly redirectUri: string;
  /** For the parameter "state" of the address at which the user signs in. */
  readonly state: string;
}

const waiting = new Map<string, string>();

export function expectPluginSignIn(pluginId: string): ExpectedSignIn {
  const state = randomBytes(32).toString('base64url');
  waiting.set(state, pluginId);
  return {
    redirectUri: `qor://${PLUGIN_SIGN_IN_HOST}/${pluginId}`,
    state,
    [Symbol.dispose]: () => void waiting.delete(state),
  };
}

/** True once for each sign-in: a second code under the same secret comes from somebody else. */
export function admitSignInCode({ pluginId, state }: PluginAuthCallback): boolean {
  return state !== null && waiting.get(state) === pluginId && waiting.delete(state);
}
