import { spawn } from 'node:child_process';

// A browser ends when the pipes of its application close, but one that has just begun does not notice it, and would run
// for ever. A small shell sees to it: its input ends with the application, however that ends.
const GUARD = `
read -r _
for signal in TERM TERM KILL; do
  sleep 2
  kill -s "$signal" -- "-$1" || exit
done
`;

/** Until the browser has ended: its number may then belong to others. */
export function guardBrowser(groupId: number): Disposable {
  const guard = spawn('/bin/sh', ['-c', GUARD, 'qor-browser-guard', String(groupId)], {
    detached: true,
    cwd: '/',
    env: { PATH: '/usr/bin:/bin' },
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  guard.on('error', () => {}); // without a shell the browser is as it was
  guard.stdin.on('error', () => {});
  guard.unref();
  (guard.stdin as { unref?: () => void }).unref?.();
  return { [Symbol.dispose]: () => void guard.kill('SIGKILL') };
}
