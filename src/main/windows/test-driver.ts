import type { Contents } from '../../desktop/contents.ts';
import { appWindows } from './app-windows.ts';

// In tests of the whole program the process that started it acts as the user, over the channel between the two: there is
// no port, and nobody else can join. Loaded by the test runtime alone.
interface PageCommand {
  readonly id: number;
  readonly window: number;
  readonly method: string;
  readonly params?: object;
}

export function offerPagesToParent(): void {
  process.on('message', ({ id, window, method, params = {} }: PageCommand) => {
    const run = async () => {
      const page = appWindows()[window]?.contents as Contents | undefined;
      if (!page) throw new Error(`No window ${window} is open`);
      // The page's own session, which also takes keys and clicks.
      return page.session.send(method as never, params as never);
    };
    run().then(
      (result: unknown) => process.send?.({ id, result }),
      (error: Error) => process.send?.({ id, error: error.message }),
    );
  });
  process.channel?.unref(); // it alone holds no process open
  process.once('disconnect', () => process.kill(process.pid, 'SIGTERM')); // a test that was killed leaves nothing running
  process.send?.({ ready: true });
}
