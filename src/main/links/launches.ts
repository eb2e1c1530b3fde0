import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { chmodSync, rmSync } from 'node:fs';
import { connect, createServer, type Socket } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { CodedError } from '../../shared/coded-error.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { OWNER_ONLY_FILE } from '../files/atomic-write.ts';
import { homeNamespace } from '../home/home-namespace.ts';
import { HOST_RUNTIME_DIRECTORY } from '../home/host-instance-lock.ts';
import { PinnedFolder } from '../home/pinned-folder.ts';
import { qorHome } from '../home/qor-home.ts';
import { createLogger } from '../logging/logger.ts';

// One application works on a home. Whoever starts it again, by its icon or by opening a link, means the one that runs: the
// later start hands over what it was started for, and ends.
const log = createLogger('launch');

const TAKEN = 'taken';
const ANSWER_TIMEOUT_MS = 2000;
const RETRY_MS = 100;

/** Long enough for an application that is just closing to let go of the home. */
const CLAIM_TIMEOUT_MS = 10_000;

/** The `qor:` link that the system starts the program with. */
export const linkAmong = (args: readonly string[]): string | undefined =>
  args.find((argument) => /^qor:/i.test(argument));

/** Answers nothing once the running application has taken the launch. */
export async function claimHomeOrHandOver<T extends object>(
  claim: () => Promise<T>,
  link: string | undefined,
  timeoutMs = CLAIM_TIMEOUT_MS,
): Promise<T | undefined> {
  const deadline = performance.now() + timeoutMs;
  for (;;) {
    try {
      return await claim();
    } catch (error) {
      if (!(error instanceof CodedError) || error.code !== 'host-already-running') throw error;
      if (await handOver(link ?? '')) return undefined;
      if (performance.now() > deadline) throw error; // a host without windows, which takes no launches
      await delay(RETRY_MS);
    }
  }
}

/** Only for the owner of the home: what is left of an earlier one is cleared away. The answer is whether it was taken. */
export async function receiveLaunches(onLaunch: (link: string | undefined) => boolean): Promise<Disposable> {
  const place = await launchAddress();
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    receive(socket, onLaunch).catch((error: unknown) => log.warn('a launch was lost: %s', errorMessageOf(error)));
  });
  server.on('error', (error) => log.warn('a second start of Qor cannot reach this one: %s', error.message));
  if (place.isFile) rmSync(place.address, { force: true });
  server.listen(place.address, () => {
    if (place.isFile) chmodSync(place.address, OWNER_ONLY_FILE);
  });
  server.unref();
  return {
    [Symbol.dispose]() {
      server.close();
      place[Symbol.dispose]();
    },
  };
}

async function receive(socket: Socket, onLaunch: (link: string | undefined) => boolean): Promise<void> {
  socket.setTimeout(ANSWER_TIMEOUT_MS, () => socket.destroy(new Error('No answer in time')));
  const link = await textOf(socket);
  socket.end(onLaunch(link || undefined) ? TAKEN : '');
}

async function handOver(link: string): Promise<boolean> {
  using place = await launchAddress();
  const socket = connect({ path: place.address, allowHalfOpen: true });
  socket.setTimeout(ANSWER_TIMEOUT_MS, () => socket.destroy(new Error('No answer in time')));
  socket.end(link);
  return textOf(socket).then(
    (answer) => answer === TAKEN,
    () => false, // nobody listens there yet, or any more
  );
}

/** All that the other side says, with the way back to it still open. */
async function textOf(socket: Socket): Promise<string> {
  let said = '';
  socket.setEncoding('utf8').on('data', (part: string) => (said += part));
  await once(socket, 'end');
  return said;
}

interface LaunchAddress extends Disposable {
  readonly address: string;
  readonly isFile: boolean;
}

async function launchAddress(): Promise<LaunchAddress> {
  if (process.platform === 'win32') {
    const name = createHash('sha256').update(qorHome().toLowerCase()).digest('hex').slice(0, 32);
    return { address: `\\\\.\\pipe\\qor-launch-${name}`, isFile: false, [Symbol.dispose]: () => {} };
  }
  // A pinned folder has a short path: those of sockets may have about a hundred letters.
  const folder = new PinnedFolder(await homeNamespace(HOST_RUNTIME_DIRECTORY).ensureDir());
  return { address: folder.pathOf('launch.sock'), isFile: true, [Symbol.dispose]: () => folder[Symbol.dispose]() };
}
