import { existsSync, lstatSync } from 'node:fs';
import path from 'node:path';
import { CodedError } from '../shared/coded-error.ts';
import type { BrowserEnd } from './browser-process.ts';
import { browserCannotShowWindows } from './find-browser.ts';

// A browser that ends before it could show a window is asked why. Most of its last words are of no use to anybody.
const NOISE = /dbus|zygote|crashpad|gpu_process|vaapi/i;
const NO_DISPLAY = /platform failed to initialize|Missing X server|cannot open display|Failed to connect to Wayland/i;

export interface BrowserStart {
  /** Its name and version, or its program file as long as it has not answered. */
  readonly product: string;
  readonly hasAnswered: boolean;
  readonly profilePath: string;
  /** What the start was interrupted with. */
  readonly error: unknown;
}

export function browserFailure({ exitCode, signal, lastWords }: BrowserEnd, start: BrowserStart): CodedError {
  const { product, hasAnswered, profilePath, error } = start;
  if (lastWords.includes('ProcessSingleton') || (exitCode === 0 && !hasAnswered && isInUse(profilePath)))
    return new CodedError(
      'profile-in-use',
      `Another browser process still uses ${profilePath}. End it, then start Qor.`,
    );
  if (NO_DISPLAY.test(lastWords)) {
    const display = process.env.WAYLAND_DISPLAY || process.env.DISPLAY;
    const text = `The display "${display}" cannot be reached. Start Qor from a desktop session, or use qor-headless.`;
    return new CodedError('no-display', text);
  }
  const hasEnded = error instanceof CodedError && error.code === 'browser-gone';
  if (hasEnded && signal && hasAnswered)
    return new CodedError(
      'browser-gone',
      `The browser ${product} was ended by ${signal} during the start. Start Qor again.`,
    );
  const reason = hasEnded ? lastReason(lastWords) : error instanceof Error ? error.message : String(error);
  return browserCannotShowWindows(product, reason || 'it ended at once');
}

function lastReason(lastWords: string): string {
  const line = lastWords.split('\n').findLast((words) => words.trim() !== '' && !NOISE.test(words));
  return line?.replace(/^\[[^\]]*\]\s*/, '').trim() ?? '';
}

// It leaves the launch to the one that runs, and ends well content.
function isInUse(profilePath: string): boolean {
  if (process.platform === 'win32') return existsSync(path.join(profilePath, 'lockfile'));
  return lstatSync(path.join(profilePath, 'SingletonLock'), { throwIfNoEntry: false }) !== undefined; // a link to nowhere
}
