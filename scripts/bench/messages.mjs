// What a bridge adds to the protocol below it: a request of a page that the main process answers, and many events to a
// page. The baselines do the least with which the same values arrive, without channels, senders or errors.
import { performance } from 'node:perf_hooks';

const REQUESTS = 500;
const EVENTS = 20_000;
const ROUNDS = 9;

export const rows = [
  { name: `messages: ${REQUESTS} requests, one after the other`, limit: 2, run: () => withPage(requests) },
  { name: `messages: ${EVENTS.toLocaleString('en')} events to a page`, limit: 1, run: () => withPage(events) },
];

/**
 * The baseline sends each number through a bare binding: the page calls `ask('7')`, the handler
 * evaluates `answer(7)`, and the waiting promise resolves with the number 7. The other side makes
 * the same trip through `link.invoke` and the 'echo' handler.
 */
async function requests({ window, shell, session, inPage }) {
  shell.messages.handle('echo', (_sender, value) => value);
  await session.send('Runtime.addBinding', { name: 'ask' });
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === 'ask') void session.send('Runtime.evaluate', { expression: `answer(${payload})` });
  });
  const ask = (call) => `(async () => {
    for (let n = 0; n < ${REQUESTS}; n++) if ((await ${call}) !== n) throw new Error('a wrong answer');
  })()`;
  return compare(
    () => inPage(window, ask(`new Promise((resolve) => { answer = resolve; ask(String(n)); })`)),
    () => inPage(window, ask(`link.invoke('echo', n)`)),
  );
}

async function events({ window, session, inPage }) {
  // The closing 0 becomes the value of the expression. Otherwise it would be the promise `all`,
  // and waiting for that before anything is sent would never end.
  const listen = 'heard = 0; all = new Promise((done) => { hear = () => ++heard === ' + EVENTS + ' && done(); }); 0';
  // The bridge's listener is registered once and calls whatever `hear` is at the time, so each run
  // can put in a new counter without adding listeners.
  await inPage(window, `hear = () => {}; link.on('count', (n) => hear(n)); 0`);
  const numbers = Array.from({ length: EVENTS }, (_, n) => n);
  // Sends everything without waiting in between, then waits until the page has counted the last
  // event. The clock starts after the counter is set, so that preparation is left out.
  const run = async (send) => {
    await inPage(window, listen);
    const begin = performance.now();
    send();
    await inPage(window, 'all');
    return performance.now() - begin;
  };
  const raw = (n) => void session.send('Runtime.evaluate', { expression: `hear(${n})` });
  return compare(
    () => run(() => numbers.forEach(raw)),
    () => run(() => numbers.forEach((n) => window.contents.send('count', n))),
  );
}

/** Takes turns, so that whatever else the machine does meets both alike. */
async function compare(...works) {
  const times = works.map(() => []);
  for (let round = -2; round < ROUNDS; round += 1) {
    for (const [at, work] of works.entries()) {
      const begin = performance.now();
      // A work that times itself, as `run` does, returns its own figure; for the others the whole
      // call counts.
      const time = (await work()) ?? performance.now() - begin;
      if (round >= 0) times[at].push(time);
    }
  }
  const [baseline, measured] = times.map((list) => list.toSorted((a, b) => a - b)[list.length >> 1]);
  return { baseline, measured };
}

async function withPage(measure) {
  const { inPage, testShell } = await import('../../test/desktop/test-shell.ts');
  const cleanUps = [];
  const { shell, page } = await testShell({ after: (cleanUp) => cleanUps.push(cleanUp) });
  try {
    await shell.start({ headless: true });
    const window = await shell.openWindow(page);
    const { session } = window.contents;
    // The `await` matters: without it the `finally` would clean up the shell while the measurement
    // still runs.
    return await measure({ shell, window, session, inPage });
  } finally {
    for (const cleanUp of cleanUps) await cleanUp();
  }
}
