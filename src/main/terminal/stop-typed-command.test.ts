/*
 * Types commands into real shells and interrupts them, to check both sides of one rule: a program
 * that was still starting must not escape Ctrl+C, and one that already runs must get it just once.
 * Each test waits for what the shell reports about the command's block before it goes on.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { interruptCommand } from './stop-typed-command.ts';
import { openTerminalWorld, until } from './terminal.fixture.ts';

const skip = process.platform !== 'linux';
const world = openTerminalWorld();
after(() => world.close());

// The shell tells of a command before its program runs. Many rounds, since each meets another moment of that start.
test('a command that is stopped as it starts does not run on', { skip }, async () => {
  const record = await world.openHost();
  const { blocks } = record;
  for (const command of Array.from({ length: 8 }, () => ['sleep 600', 'sleep 600 | sleep 601']).flat()) {
    // Taken before typing, because the number belongs to the block that the command is going to
    // open.
    const blockId = blocks.nextBlockId();
    record.write(`${command}\r`);
    await until(record, () => blocks.openBlockId() === blockId);
    await interruptCommand(record, blockId);
    await until(record, () => blocks.promptState() === 'ready');
    // 128 plus 2, the number of SIGINT: the command ended by the interrupt.
    assert.equal(blocks.get(blockId)?.exitCode, 130);
  }
});

test('a program that ends in its own time is told once', { skip }, async () => {
  const record = await world.openHost();
  const { blocks } = record;
  const blockId = blocks.nextBlockId();
  // It ends 300 ms after the interrupt, long enough for a second Ctrl+C to print "told" again.
  const program = `process.on('SIGINT', () => { console.log('told'); setTimeout(process.exit, 300) }); console.log('up'); setInterval(() => {}, 1e6)`;
  record.write(`'${process.execPath}' -e "${program}"\r`);
  const output = () => blocks.get(blockId)?.output ?? '';
  while (!/^up/m.test(output())) await new Promise((resolve) => setTimeout(resolve, 20)); // output alone is not announced
  await interruptCommand(record, blockId);
  await until(record, () => blocks.get(blockId)?.status === 'done');
  assert.equal(output().match(/^.*told/gm)?.length, 1);
});
