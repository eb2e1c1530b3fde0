/*
 * Runs as a process of its own, boots two small modules, starts two kinds of leftover children and
 * then ends in the way its argument selects. A quit request is held by shutDownBeforeQuit while
 * endHost does its work; the outcome is printed, and the second quit then really exits. The signal
 * handlers and the quit hook are installed before the boot, because one scenario quits in the
 * middle of it.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { Emitter } from '../../shared/event.ts';
import { bootstrapApplication } from '../composition/bootstrap.ts';
import type { HostServices } from '../composition/host-services.ts';
import type { CompositionModule } from '../composition/module.ts';
import { registerManagedChild } from '../managed-children/managed-children.ts';
import { endHost, quitOnSignals, shutDownBeforeQuit } from './end-host.ts';
import { LAST_STEP_MS } from './last-steps.ts';
import { registerContainerHolder, registerShutdownCleanup } from './shutdown-state.ts';

// A small host that starts stubborn children, is asked to end in the way that its argument names, and reports what
// happened, one JSON text a line.
const say = (event: string, detail?: unknown) => console.log(JSON.stringify({ event, detail }));
const never = () => new Promise<never>(() => {});

async function startChildren(): Promise<void> {
  // Signals that a shell ignores stay ignored in the processes it starts, so neither this shell
  // nor its sleep reacts to TERM, INT or HUP. The other script's shell exits at once and leaves
  // only its sleep.
  const stubborn = `trap '' TERM INT HUP; sleep 600 & echo $!; while :; do sleep 1; done`;
  const leaving = `sleep 600 2>/dev/null & echo $!`;
  for (const script of [stubborn, leaving]) {
    // Detached makes the shell the leader of a new process group, so its pid also names the group
    // that has to be ended.
    const child = spawn('/bin/sh', ['-c', script], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
    registerManagedChild(child, { label: 'tool:bash', killProcessGroup: true });
    // The printed pid proves that the background process exists before the host goes on.
    const [line] = await once(child.stdout, 'data');
    say('started', [child.pid, Number(String(line))]);
  }
}

const quitRequest = new Emitter<{ cancel(): void }>();
const application = {
  onQuitRequest: quitRequest.event,
  quit() {
    let cancelled = false;
    quitRequest.fire({ cancel: () => (cancelled = true) });
    // Listeners run during fire, so the flag is settled by now. Exiting without a code keeps a
    // process.exitCode set earlier, such as the 1 of a failed boot.
    if (!cancelled) process.exit();
  },
};

/**
 * The orderly case asks to quit again from inside a shutdown step; that request must be held like
 * the first.
 */
const scenarios: Record<
  string,
  { module?: Partial<CompositionModule>; host?: Partial<HostServices>; budgetMs?: number; lastStepMs?: number }
> = {
  orderly: { module: { shutdown: { 'document-engine': () => application.quit() } } },
  'a signal': {},
  'a step hangs': { module: { shutdown: { 'document-engine': never } }, budgetMs: 500 },
  // The services give up on it while the last steps still wait for them.
  'a service hangs': { module: { stops: { 'mcp-servers': never } }, budgetMs: 500, lastStepMs: LAST_STEP_MS },
  'a step throws': {
    module: {
      shutdown: {
        'local-api': () => {
          throw new Error('port in use');
        },
      },
    },
  },
  'a document never closes': {
    host: { desktop: { beforeShutdown: () => say('beforeShutdown'), closeDocuments: never } as never },
    budgetMs: 10_000, // a quarter is for the documents, the rest must be enough on a busy machine
  },
  'the host does not close': { module: { shutdown: { observation: never } }, host: { close: never }, budgetMs: 500 },
  'the boot fails': {
    module: {
      boot: async () => {
        // The children exist before the failure, so the cleanup of an unfinished boot has to find
        // them.
        await startChildren();
        throw new Error('no disk');
      },
    },
  },
  'quit during the boot': {
    module: {
      boot: async () => {
        // Quits before the children start. The shutdown has to wait for this stage, or they would
        // outlive it.
        application.quit();
        await startChildren();
      },
    },
  },
};

const name = process.argv[2] ?? 'orderly';
const { module, host: hostParts, budgetMs = 30_000, lastStepMs = 200 } = scenarios[name] ?? {};
const host = {
  resourcePath: '/resources',
  isPackaged: false,
  exit: (code: number) => process.exit(code),
  close: () => Promise.resolve(),
  ...hostParts,
} as HostServices;
const modules: CompositionModule[] = [
  { name: 'first', ...module },
  { name: 'second', boot: () => say('second stage'), stops: { 'audit-logger': () => say('audit log closed') } },
];

quitOnSignals(() => application.quit());
shutDownBeforeQuit(application, async () => {
  const outcome = await endHost({ reason: 'before-quit', exitOnTimeout: false, budgetMs, lastStepMs });
  say('outcome', outcome);
});
// Registered before the last cleanup, to show that one which throws does not keep the others from
// running.
registerShutdownCleanup('broken', () => {
  throw new Error('broken');
});
registerShutdownCleanup('last', () => say('cleaned up'));
registerContainerHolder('box', async () => say('container released'));

try {
  await bootstrapApplication({ host, projectRoot: '/', mode: 'headless' }, { modules });
  await startChildren();
  say('ready');
} catch (error) {
  say('boot failed', (error as Error).message);
  // Only notes the code; the process still has to end through the quit below.
  process.exitCode = 1;
}
if (name !== 'a signal') {
  // The second request arrives while the first is being served and must join it, not cut it short.
  application.quit();
  application.quit();
}
