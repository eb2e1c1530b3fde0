/*
 * Runs the headless program three times on one home against a scripted model server and compares
 * what each prompt says about the shell environment. The last run also executes a command, whose
 * output shows which home it was given.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startModelServer } from '../../../test/model-server/model-server.ts';
import { headlessHome, startHeadless } from '../headless/headless-process.fixture.ts';

test('a prompt that sets up no sandbox tells the model the same of it, and its first command still gets one', async (t) => {
  const server = await startModelServer({ script: { text: 'Hello.' } });
  t.after(() => server.close());
  const home = headlessHome(t);
  home.setModel(server);
  const run = async () => {
    const { code, stderr } = await startHeadless(home, ['--exec=Where am I?', '--exec-approve=allow']).ended;
    assert.equal(code, 0, stderr);
  };
  // Searches the latest request only. The messages are serialised first, so the block is found in
  // whichever message holds it.
  const toldOfShells = () =>
    /<shell-execution-environment>.*?<\/shell-execution-environment>/s.exec(
      JSON.stringify(server.requests.at(-1)!.body['messages']),
    )?.[0];

  await run();
  const first = toldOfShells();
  assert.ok(first);
  await run();
  assert.equal(toldOfShells(), first);

  server.setScript([
    { toolCalls: [{ name: 'bash', arguments: { command: 'echo "home: $HOME"' } }] },
    { text: 'Here.' },
  ]);
  await run();
  assert.equal(toldOfShells(), first);
  const answer = JSON.stringify(server.requests.at(-1)!.body['messages']);
  // Where the model was told `files true`, the echoed home must lie under `sandbox/homes`;
  // elsewhere any home will do.
  assert.match(answer, first.includes('files true') ? /home: [^"]*\/sandbox\/homes\// : /home: /);
});
