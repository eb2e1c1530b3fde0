/*
 * Asks the workspace bridge to open a file and turns a failure into a message key, not a finished
 * text. A call to `run` clears the old error, raises `pending`, awaits the answer and lowers
 * `pending` again.
 */
import { useState } from 'react';
import { workspace } from './workspace.ts';

const REFUSALS: Readonly<Record<string, string>> = {
  denied_extension: 'folderView.openRefusedType',
  'type-not-allowed': 'folderView.openRefusedType',
  executable: 'folderView.openRefusedExecutable',
  'network-target': 'folderView.openRefusedOutside',
  'outside-project': 'folderView.openRefusedOutside',
  'not-found': 'folderView.openRefusedChanged',
  changed: 'folderView.openRefusedChanged',
  'user-keyboard-required': 'folderView.openRefusedGesture',
  'sensitive-path': 'folderView.openRefusedScope',
  'path-not-allowed': 'folderView.openRefusedScope',
  'root-not-registered': 'folderView.openRefusedScope',
};

/**
 * The own-property test keeps a code such as `constructor` from finding a member of
 * `Object.prototype`; like other unlisted codes it gives the general key.
 */
export const openRefusalKey = (code: string): string =>
  Object.hasOwn(REFUSALS, code) ? REFUSALS[code]! : 'folderView.openFailed';

/** `run` is called in the click or key handler itself: only the user may have a file opened. */
export function useOpenInDefaultApp(projectRoot: string) {
  const [pending, setPending] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const run = async (path: string): Promise<void> => {
    setError(null);
    setPending(true);
    try {
      const answer = await workspace().openPath(projectRoot, path);
      if (!answer.ok) setError(openRefusalKey(answer.error));
    } catch {
      setError('folderView.openFailed');
    } finally {
      // Runs after success, refusal and rejection alike, so a settled call does not leave
      // `pending` raised.
      setPending(false);
    }
  };
  return { run, pending, error };
}
