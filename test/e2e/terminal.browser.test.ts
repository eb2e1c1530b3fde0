/*
 * Works in real bash terminals, first as the user and then as the agent. The user's test types
 * commands and reads the drawn rows, leaves and returns while the shell goes on, and restarts and
 * closes it. The agent's test feeds tool calls through a scripted model and checks the results
 * sent back to it. Both end with a quit that must leave no process behind.
 */
import assert from 'node:assert/strict';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { TEST_IDS } from '../../src/ui/renderer/kit/test-ids.ts';
import { type ModelServerRequest, startModelServer } from '../model-server/model-server.ts';
import { type Application, startQor } from './application.ts';

/**
 * Non-breaking spaces in the drawn rows become ordinary ones, so patterns can be written with a
 * plain space.
 */
const shown = `document.querySelector('[data-testid=pty-terminal] .xterm-rows')?.innerText.replaceAll('\\xa0', ' ')`;
const enter = async (qor: Application, command: string) => {
  await qor.type(command);
  await qor.press('Enter');
};

test('the user opens a terminal, works in it, finds it again after a look elsewhere, and ends it', async (t) => {
  const qor = await startQor(t, { environment: { SHELL: '/bin/bash' } });
  await qor.click('[data-testid="sidebar-launch-terminal"]');
  await qor.waitFor(`/[#$] *$/m.test(${shown})`);
  // The typed line shows the sum, and only the output shows one-42, so the wait cannot be met
  // before the command has run.
  await enter(qor, 'echo one-$((40+2)); pwd');
  await qor.waitFor(`${shown}.includes('one-42')`);
  assert.match(await qor.evaluate(shown), /^\/.*workspace/m);

  await enter(qor, 'mkdir deep && cd deep');
  await qor.waitFor(`document.querySelector('[data-testid=terminal-pane-cwd]')?.title.endsWith('/deep')`);

  // The loop holds the bell back until the file named go exists, which lets the test choose when
  // it rings.
  await enter(qor, `until [ -e go ]; do sleep 0.1; done; printf '\\a'`);
  await qor.click('[data-testid=pane-back-to-chat]');
  // The terminal must be off the page before the file is written, because the mark in the sidebar
  // is for a bell that rings out of sight.
  await qor.waitFor(`!document.querySelector('[data-testid=pty-terminal]')`);
  await writeFile(join(qor.home, 'qor/workspace/deep/go'), '');
  await qor.waitFor(`document.querySelector('[data-testid^="sidebar-surface-status-terminal:"]')`);
  await qor.press('Control+Shift+U');
  // Output from before the look elsewhere is still there, so this is the same shell and not a new
  // one.
  await qor.waitFor(`${shown}?.includes('one-42')`);
  await enter(qor, 'exit 3');
  // The notice names the exit code, which is why the shell was left with 3.
  await qor.waitFor(`document.querySelector('[data-testid=terminal-notice]')?.innerText.includes('3')`);
  await qor.click('[data-testid=terminal-start-again]');
  await qor.waitFor(`/[#$] *$/m.test(${shown})`);
  await enter(qor, 'sleep 1234');
  await qor.click('[data-testid=terminal-end]');
  await qor.waitFor(`!document.querySelector('[data-testid=pty-terminal]')`);
  await qor.quit();
  await qor.allProcessesEnded();
});

test('the agent types into a terminal of its own, once it may, and reads what came of it', async (t) => {
  let call: { name: string; input: object } | undefined;
  const results: string[] = [];
  // Hands out the pending call once; the request after it brings the result, which is stored and
  // answered with its number. Requests without tools leave the call untouched.
  const script = ({ body }: ModelServerRequest) => {
    if (!body.tools) return { text: 'Nothing.' };
    if (call) {
      const toolCalls = [{ name: call.name, arguments: JSON.stringify(call.input) }];
      call = undefined;
      return { toolCalls };
    }
    const messages = body.messages as { role: string; content: unknown }[];
    results.push(JSON.stringify(messages.findLast(({ role }) => role === 'tool')?.content));
    return { text: `Answer ${results.length}.` };
  };
  const server = await startModelServer({ models: ['small'], script });
  t.after(() => server.close());
  const ollama = { baseUrl: server.baseUrl('openai-chat'), model: 'small' };
  const qor = await startQor(t, {
    settings: { llm: { provider: 'ollama', vendors: { ollama } } },
    environment: { SHELL: '/bin/bash' },
  });
  const ask = async (name: string, input: object) => {
    call = { name, input };
    await qor.click(`[data-testid=${TEST_IDS.composer}]`);
    await qor.type('Go on');
    await qor.press('Enter');
  };
  const answer = async (number: number) => {
    await qor.waitFor(`document.querySelector('main')?.innerText.includes('Answer ${number}.')`);
    return results[number - 1]!;
  };
  const approve = () => qor.click(`[data-testid="${TEST_IDS.approvalDock}"] [data-testid="${TEST_IDS.approveButton}"]`);

  await ask('terminal_run', { command: 'export KEPT=42; mkdir -p deep && cd deep && pwd' });
  await approve();
  assert.match(await answer(1), /workspace\/deep/);
  // KEPT was exported by the call before, so printing 42 proves that both ran in one shell. The
  // touch shows that this shell is confined too.
  await ask('terminal_run', { command: 'echo "kept $KEPT"; touch /etc/nope' });
  await approve();
  // Results are stored as JSON, which keeps line breaks escaped. The dot can therefore match
  // across what were several lines.
  assert.match(await answer(2), /kept 42.*Read-only file system/);
  await ask('terminal_read', {});
  // Reading needs no approval, and the screen still holds the command typed before.
  assert.match(await answer(3), /touch \/etc\/nope/);
  await qor.quit();
  await qor.allProcessesEnded();
});
