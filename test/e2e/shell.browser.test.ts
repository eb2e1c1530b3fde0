/*
 * Lets a scripted model call the bash tool four times and checks which commands run at once, which
 * wait for an approval, and what the model is told afterwards. Each round sets the pending call,
 * sends a chat message, answers the questions in the approval dock and reads the recorded tool
 * result. The last round leaves processes running on purpose, so that the quit has something to
 * end.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { TEST_IDS } from '../../src/ui/renderer/kit/test-ids.ts';
import { type ModelServerRequest, startModelServer } from '../model-server/model-server.ts';
import { startQor } from './application.ts';

const inDock = (id: string) => `[data-testid="${TEST_IDS.approvalDock}"] [data-testid="${id}"]`;

test('the agent runs commands: confined without a question where their words prove it, asked about where not', async (t) => {
  let call: object | undefined;
  const results: string[] = [];
  // Requests without tools get a filler and leave the pending call alone. Otherwise the call is
  // handed out once and cleared, so the next request, which carries its result, is recorded and
  // answered with a number: the first result gives "Answer 1."
  const script = ({ body }: ModelServerRequest) => {
    if (!body.tools) return { text: 'Nothing.' };
    if (call) {
      const toolCalls = [{ name: 'bash', arguments: JSON.stringify(call) }];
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
  const qor = await startQor(t, { settings: { llm: { provider: 'ollama', vendors: { ollama } } } });
  const ask = async (input: object) => {
    call = input;
    await qor.click(`[data-testid=${TEST_IDS.composer}]`);
    await qor.type('Go on');
    await qor.press('Enter');
  };
  // Numbers start at 1, and the full stop in the search keeps 1 from matching 10.
  const answer = async (number: number) => {
    await qor.waitFor(`document.querySelector('main')?.innerText.includes('Answer ${number}.')`);
    return results[number - 1]!;
  };

  await qor.click('[data-testid=iab-status-permission]');
  await qor.click(`[data-testid="permission-quick-picker-option:default"]`);
  await qor.waitFor(`document.querySelector('[data-testid=iab-status-permission][data-mode=default]')`);
  await ask({ command: 'echo made > made.txt' });
  await answer(1);
  // No approval was clicked, so the file shows that the command ran without a question.
  assert.ok(existsSync(join(qor.home, 'qor', 'workspace', 'made.txt')));

  const outside = join(qor.home, 'outside.txt');
  await ask({ command: `python3 -c "open('${outside}', 'w')"` });
  await qor.click(inDock(TEST_IDS.approveButton));
  await qor.waitFor(
    `document.querySelector('[data-testid="${TEST_IDS.approvalDock}"]')?.innerText.includes('outside the sandbox')`,
  );
  // The approved command ran confined and failed. This refuses the second question, to run it
  // outside the sandbox, so the model gets the error of the first run.
  await qor.click(inDock(TEST_IDS.denyButton));
  assert.match(await answer(2), /Read-only file system/);
  assert.ok(!existsSync(outside));

  await ask({ command: 'curl -sS http://example.test/' });
  await qor.click(inDock(TEST_IDS.approveButton));
  // The same dock asks about the command and then about the host. Without this wait the denial
  // could hit the wrong question.
  await qor.waitFor(`document.querySelector('[data-egress-host="example.test"]')`);
  await qor.click(inDock(TEST_IDS.denyButton));
  assert.match(await answer(3), /denied by the user/);

  await ask({ command: 'sleep 600 & sleep 700', run_in_background: true });
  await qor.click(inDock(TEST_IDS.approveButton));
  assert.match(await answer(4), /backgrounded/);
  await qor.quit();
  await qor.allProcessesEnded();
});
