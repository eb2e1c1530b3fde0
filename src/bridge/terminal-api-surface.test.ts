/*
 * Runs the terminal event parsers over a table of payloads, then drives the terminal surface
 * through fake channels. Each row gives a parser, an event and the expected result, where
 * undefined means that the event is refused. In the second test the fake records requests and
 * keeps the handler, so the test can play the main process by calling fire.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  parseTerminalControlEvent,
  parseTerminalDataEvent,
  parseTerminalExitEvent,
} from '../shared/terminal-session.ts';
import type { Channels } from './channels.ts';
import { buildTerminalApiSurface } from './terminal-api-surface.ts';

const ref = { tabId: 't', lane: 'manual', terminalSessionId: 's' } as const;
/**
 * The negative generation is deliberate input: the control row expects this object back unchanged.
 */
const control = { mode: 'agent', generation: -3, agentInput: 'supported' };

// The first row loses its unknown key "more" but keeps the empty chunk, so empty text is no
// failure. Exit code -1 passes while 1.5 does not, and a signal of null refuses the whole event.
for (const [name, parse, event, result] of [
  ['output', parseTerminalDataEvent, { ...ref, chunk: '', more: 1 }, { ...ref, chunk: '' }],
  ['output that is no text', parseTerminalDataEvent, { ...ref, chunk: 1 }, undefined],
  ['a session without a name', parseTerminalDataEvent, { ...ref, terminalSessionId: '', chunk: '' }, undefined],
  ['an end', parseTerminalExitEvent, { ...ref, exitCode: -1, signal: 9 }, { ...ref, exitCode: -1, signal: 9 }],
  ['half an exit code', parseTerminalExitEvent, { ...ref, exitCode: 1.5 }, undefined],
  ['no exit code', parseTerminalExitEvent, ref, undefined],
  ['an empty signal', parseTerminalExitEvent, { ...ref, exitCode: 0, signal: null }, undefined],
  ['control', parseTerminalControlEvent, { ...ref, control }, { ...ref, control }],
  ['an unknown mode', parseTerminalControlEvent, { ...ref, control: { ...control, mode: 'x' } }, undefined],
  ['a typed text', parseTerminalControlEvent, { ...ref, control: { ...control, typed: 'yes' } }, undefined],
  ['nothing', parseTerminalControlEvent, null, undefined],
] as const) {
  test(`a page is told of terminals: ${name}`, () => assert.deepEqual(parse(event), result));
}

test('terminals of agents never reach a page, and what is typed is what was asked for', () => {
  const sent: unknown[][] = [];
  let fire = (_payload: unknown) => {};
  const surface = buildTerminalApiSurface({
    invoke: async (...request: unknown[]) => void sent.push(request),
    subscribe: (_channel: string, handler: typeof fire) => {
      fire = handler;
      return () => {};
    },
  } as unknown as Channels);
  const chunks: string[] = [];
  surface.onData(({ chunk }) => chunks.push(chunk));
  fire({ ...ref, chunk: 'a' });
  // The fake calls the handler synchronously, so the refusal comes straight out of fire. The list
  // checked next shows that the chunk never got through.
  assert.throws(() => fire({ ...ref, lane: 'agent', chunk: 'b' }), /^Error: invalid-terminal-data-event$/);
  assert.deepEqual(chunks, ['a']);
  // The cast hides a data field in the ref, and the argument must win over it. The fake records
  // the call before its promise settles, so nothing has to be awaited.
  void surface.input({ ...ref, data: 'other' } as typeof ref, 'ls');
  assert.deepEqual(sent, [['qor:terminal:input', { ...ref, data: 'ls' }]]);
});
