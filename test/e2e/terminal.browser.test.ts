import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Application, startQor } from './application.ts';

const shown = `document.querySelector('[data-testid=pty-terminal] .xterm-rows')?.innerText.replaceAll('\\xa0', ' ')`;
const enter = async (qor: Application, command: string) => {
  await qor.type(command);
  await qor.press('Enter');
};

test('the user opens a terminal, works in it, finds it again after a look elsewhere, and ends it', async (t) => {
  const qor = await startQor(t, { environment: { SHELL: '/bin/bash' } });
  await qor.click('[data-testid="sidebar-launch-terminal"]');
  await qor.waitFor(`/[#$] *$/m.test(${shown})`);
  await enter(qor, 'echo one-$((40+2)); pwd');
  await qor.waitFor(`${shown}.includes('one-42')`);
  assert.match(await qor.evaluate(shown), /^\/.*workspace/m);

  await enter(qor, 'mkdir deep && cd deep');
  await qor.waitFor(`document.querySelector('[data-testid=terminal-pane-cwd]')?.title.endsWith('/deep')`);

  await qor.click('[data-testid=pane-back-to-chat]');
  await qor.waitFor(`!document.querySelector('[data-testid=pty-terminal]')`);
  await qor.click('[data-testid^="sidebar-surface-terminal:"]');
  await qor.waitFor(`${shown}?.includes('one-42')`);
  await enter(qor, 'exit 3');
  await qor.waitFor(`document.querySelector('[data-testid=terminal-notice]')?.innerText.includes('3')`);
  await qor.click('[data-testid=terminal-start-again]');
  await qor.waitFor(`/[#$] *$/m.test(${shown})`);
  await enter(qor, 'sleep 1234');
  await qor.click('[data-testid=terminal-end]');
  await qor.waitFor(`!document.querySelector('[data-testid=pty-terminal]')`);
  await qor.quit();
  await qor.allProcessesEnded();
});
