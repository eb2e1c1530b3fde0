/*
 * Mounts two panes on one fake host and one registry, and checks that a frame changes only the
 * pane it names. `Pane` joins the three hooks as a real pane would: one creates the chat, one
 * tells its place, one reads a value. The registry's tiles then show which panes exist and which
 * of them are streaming.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { CHANNELS } from '../../../../contract/app-contract.ts';
import { installFakeHost } from '../../../../../test/fake-host.ts';
import { type WindowServices, WindowServicesContext } from '../../shell/window-services.ts';
import { ChatGroupRegistry } from './chat-group-registry.ts';
import { useChatPlace, useChatState, useChatValue } from './use-chat-state.ts';

afterEach(cleanup);

/**
 * Both panes get this same place, even the same session, so only the `chatGroupId` tells them
 * apart.
 */
const place = {
  currentSessionId: 's1',
  currentSessionProject: {},
  hidden: false,
  paneHidden: false,
  sideChat: null,
  loadSession: async () => true,
  startNewChat: async () => true,
  prefillComposer: () => {},
  stageAppMessage: () => {},
};

function Pane({ id }: { id: string }) {
  const chat = useChatState(id);
  useChatPlace(chat, place);
  const count = useChatValue(chat, ({ entries }) => entries.length);
  return <output aria-label={id}>{count}</output>;
}

test('each pane has its own conversation, and the window knows both', () => {
  const host = installFakeHost();
  const chatGroups = new ChatGroupRegistry();
  const services: Partial<WindowServices> = {
    api: host.globals.qorApi,
    chatGroups,
    accessibilitySignals: { signal: () => false } as unknown as WindowServices['accessibilitySignals'],
  };
  const view = (ids: string[]) => (
    <WindowServicesContext value={services}>
      {ids.map((id) => (
        <Pane key={id} id={id} />
      ))}
    </WindowServicesContext>
  );
  const { rerender } = render(view(['main', 'pane-2']));
  const message = { type: 'user_message', text: 'Hi', origin: 'user-keyboard', messageId: 'm1', streamId: 1 } as const;
  // No `done` follows, so `pane-2` still counts as streaming when the tiles are read.
  act(() => host.fire(CHANNELS.chat.stream, { ...message, chatGroupId: 'pane-2' }));
  assert.deepEqual(
    ['main', 'pane-2'].map((id) => screen.getByLabelText(id).textContent),
    ['0', '1'],
  );
  const tiles = () => chatGroups.readTiles().map(({ chatGroupId, streaming }) => [chatGroupId, streaming]);
  assert.deepEqual(tiles(), [
    ['main', false],
    ['pane-2', true],
  ]);
  // Leaving out `pane-2` unmounts it, and its tile must go too. `main` keeps its key and so stays
  // mounted.
  rerender(view(['main']));
  assert.deepEqual(tiles(), [['main', false]]);
});
