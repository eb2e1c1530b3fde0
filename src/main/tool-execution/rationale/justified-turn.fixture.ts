/*
 * Runs the headless host with one more module, whose `startLocalApi` carries a single prompt from
 * the environment through a streamed turn, marked as typed by the user, and answers with a port
 * once the turn is over.
 */
import { modules } from '../../composition/modules.ts';
import type { ApplicationServices } from '../../composition/application-services.ts';
import type { CompositionModule } from '../../composition/module.ts';
import { runStreamedTurn } from '../../conversation/turn/streamed-turn.ts';
import { runHeadlessHost } from '../../headless/headless-host.ts';

// The host without windows, in which somebody has typed the text of the environment.
const prompt = process.env.TEST_PROMPT ?? '';
const typing: CompositionModule = {
  name: 'test-typing',
  services: () =>
    ({
      async startLocalApi({ services }: { services: ApplicationServices }) {
        const typed = { inputOrigin: 'user-keyboard', requestAnchorRawIntent: prompt } as const;
        await runStreamedTurn(services.conversationLoop, prompt, () => undefined, typed);
        return { port: 4711 };
      },
    }) as object,
};

process.exitCode = await runHeadlessHost({ args: ['--serve'], modules: [...modules, typing] });
// Without an argument this keeps the exit code set above, and it ends the process even if
// something still holds it open.
process.exit();
