/*
 * Lets a model ask for four file writes and answers each in another way: approved once, denied by
 * key, allowed for the session, and then not asked about at all. The variable call links the two
 * sides: write fills it and sends a message, and the script hands it out as a tool call on the
 * next request that offers tools. Each turn ends in a numbered text, which tells the test when it
 * may look at the disk.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { TEST_IDS } from '../../src/ui/renderer/kit/test-ids.ts';
import { type ModelServerRequest, startModelServer } from '../model-server/model-server.ts';
import { startQor } from './application.ts';

const inDock = (id: string) => `[data-testid="${TEST_IDS.approvalDock}"] [data-testid="${id}"]`;

test('what the agent may not do by itself waits for the user, who allows it, denies it, or allows it from now on', async (t) => {
  let call: object | undefined;
  let answered = 0;
  const script = ({ body }: ModelServerRequest) => {
    if (!body.tools) return { text: 'Nothing.' }; // asked for something else than the conversation
    // With no write waiting, the request is the one that follows a tool result. The first turn
    // thus makes two requests: one gets the write_file call, the next gets "Answer 1."
    if (!call) return { text: `Answer ${(answered += 1)}.` };
    const toolCalls = [{ name: 'write_file', arguments: JSON.stringify(call) }];
    // Without this the same write would be asked for again on each request and the turn would not
    // come to an end.
    call = undefined;
    return { toolCalls };
  };
  const server = await startModelServer({ models: ['small'], script });
  t.after(() => server.close());
  const ollama = { baseUrl: server.baseUrl('openai-chat'), model: 'small' };
  const qor = await startQor(t, { settings: { llm: { provider: 'ollama', vendors: { ollama } } } });
  const write = async (path: string, content: string) => {
    call = { path, content };
    await qor.click(`[data-testid=${TEST_IDS.composer}]`);
    await qor.type(`Write ${path}`);
    await qor.press('Enter');
  };
  // While a turn runs the next message would wait in the queue, and its calls could not be allowed for long.
  const isIdle = `document.querySelector('[data-testid=composer-send-button]')`;
  // Older answers stay on the page, so the number is what tells this turn from the ones before.
  const answer = (number: number) =>
    qor.waitFor(`document.querySelector('main')?.innerText.includes('Answer ${number}.') && ${isIdle}`);
  const file = (name: string) => join(qor.home, 'qor', 'workspace', name);

  await write('once.txt', 'first');
  await qor.click(inDock(TEST_IDS.approveButton));
  await answer(1);
  assert.equal(readFileSync(file('once.txt'), 'utf8'), 'first');

  await write('never.txt', 'no');
  // Unlike click, evaluate does not wait for an element, so the dock must be there before the
  // focus is set.
  await qor.waitFor(`document.querySelector('${inDock(TEST_IDS.denyButton)}')`);
  await qor.evaluate(`document.querySelector('${inDock(TEST_IDS.approveButton)}').focus()`);
  // The letter denies even though the approve button has the focus.
  await qor.press('d');
  await answer(2);
  assert.equal(existsSync(file('never.txt')), false);

  await write('often.txt', 'a');
  await qor.click(inDock(TEST_IDS.allowSessionButton));
  await answer(3);
  // With the file gone, its return can only come from the second write.
  rmSync(file('often.txt'));
  await write('often.txt', 'a');
  // Nobody clicks in the dock this time: a question would hold the turn and this wait would not
  // end.
  await answer(4);
  assert.equal(existsSync(file('often.txt')), true, 'nobody was asked again');
});
