/*
 * Tests the bar below the text field against a fake host, which answers the menu and server calls
 * and records them. A small helper renders the bar with harmless defaults and returns a function
 * that renders it again with other props. The cases cover the button that both sends and stops,
 * the label of a disabled attach button, the content of the native menu, and what happens when the
 * host refuses to show it.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { installFakeHost } from '../../../../../test/fake-host.ts';
import type { DynamicMenuItem, DynamicMenuRequest } from '../../../../contract/types/ui.ts';
import { DEFAULT_SETTINGS } from '../../../../shared/app-settings.ts';
import { requireQorApi } from '../../qor-api.ts';
import { WindowServicesContext } from '../../shell/window-services.ts';
import { InputActionBar, type InputActionBarProps } from './input-action-bar.tsx';

afterEach(cleanup);

const nothing = () => {};
/**
 * The fake host must be installed first, because requireQorApi is called here. Each update starts
 * again from the usual props and those given to draw; changes from an earlier update do not carry
 * over.
 */
function draw(props: Partial<InputActionBarProps>) {
  const usual: InputActionBarProps = {
    rolePresets: [],
    activePresetId: undefined,
    onSelectPreset: nothing,
    plugins: [],
    onSelectPlugin: nothing,
    onRunMcpPrompt: nothing,
    onRunPluginPrompt: nothing,
    onInsertSlashCommand: nothing,
    slashPickerOpen: false,
    onSlashPickerOpenChange: nothing,
    onAttach: nothing,
    attachDisabled: false,
    isBusy: false,
    hasDraft: false,
    isSendDisabled: false,
    onSend: nothing,
    onCancel: nothing,
  };
  const services = { api: requireQorApi(), startSettings: DEFAULT_SETTINGS };
  const view = (more: Partial<InputActionBarProps>) => (
    <WindowServicesContext value={services}>
      <InputActionBar {...{ ...usual, ...props, ...more }} />
    </WindowServicesContext>
  );
  const { rerender } = render(view({}));
  return (more: Partial<InputActionBarProps>) => rerender(view(more));
}

test('one button stops the agent, or sends what was written meanwhile', () => {
  installFakeHost();
  const calls: string[] = [];
  const update = draw({ isBusy: true, onSend: () => calls.push('send'), onCancel: () => calls.push('stop') });
  fireEvent.click(screen.getByTestId('composer-cancel-button'));
  // Still busy, since isBusy came from draw. The draft alone turns the stop button into a send
  // button.
  update({ hasDraft: true });
  fireEvent.click(screen.getByTestId('composer-send-button'));
  // hasDraft is back to false here, but without a running agent the button stays a send button. It
  // is disabled, so the click below adds nothing to calls.
  update({ isBusy: false, isSendDisabled: true });
  fireEvent.click(screen.getByTestId('composer-send-button'));
  assert.deepEqual(calls, ['stop', 'send']);

  update({ attachDisabled: true, attachDisabledReason: 'subscription-unsupported' });
  // No provider name was given, so the fallback word "subscription" fills its place in the text,
  // which is why the word appears twice.
  assert.match(screen.getByTestId('iab-attach-button').title, /^The subscription subscription runtime/);
});

test('the menu opens once for each request, and offers what could be read', async () => {
  // Settled from within the fake host, so the test can wait for the request instead of guessing a
  // delay.
  const shown = Promise.withResolvers<DynamicMenuRequest>();
  const host = installFakeHost({
    'qor:ui:dynamic-menu': (request) => {
      shown.resolve(request);
      return { ok: true };
    },
    'qor:mcp:servers': () => [
      { id: 'notes', status: 'connected', registeredTools: ['notes_search'], prompts: [{ name: 'plan' }] },
      { id: 'lost', status: 'error', registeredTools: ['lost_tool'] },
    ],
  });
  const inserted: string[] = [];
  const closed = Promise.withResolvers<boolean>();
  const update = draw({
    slashPickerOpen: true,
    onSlashPickerOpenChange: closed.resolve,
    onInsertSlashCommand: (text) => inserted.push(text),
    rolePresets: [{ id: 'p1', name: 'Reviewer' }],
    activePresetId: 'p1',
    loadCustomCommands: async () => ({
      commands: [
        { name: 'ship', argumentHint: '[branch]', scope: 'user' },
        { name: 'check', scope: 'project' },
      ],
    }),
  });
  // Renders again with the picker still open. The count below proves that this does not ask for a
  // second menu.
  update({ slashPickerOpen: true });
  const { requestId, sections } = await shown.promise;
  // The owner must be told that the picker is closed, or the open state would stay true.
  assert.equal(await closed.promise, false);
  assert.equal(host.argsOf('qor:ui:dynamic-menu').length, 1);

  // Turns the first section into a map from category to row texts. The slice cuts a nine-character
  // prefix off each id, leaving keys such as 'mcp'.
  const rows = Object.fromEntries(
    sections[0]!.items.map(({ id, submenu = [] }) => [id?.slice(9), submenu.map(rowText)] as const),
  );
  // Built-in commands are taken out and checked by a single entry, so adding one does not break
  // this test. The rest must match exactly; the server with status 'error' therefore may not
  // contribute its tool.
  const { command = [], ...others } = rows;
  assert.ok(command.includes('/new — Start a new conversation'));
  assert.deepEqual(others, {
    persona: ['✓ Reviewer'],
    'custom-commands': ['/ship [branch] | Your own command', '/check | From this project'],
    mcp: ['notes_search'],
    'mcp-prompts': ['plan'],
  });
  // The action carries the id of the request it answers. Choosing the tool inserts its name with a
  // space behind it.
  act(() => host.fire('qor:ui:dynamic-menu-action', { requestId, id: 'mcp:notes:notes_search' }));
  assert.deepEqual(inserted, ['notes_search ']);
});

const rowText = ({ label, sublabel, checked }: DynamicMenuItem) =>
  `${checked ? '✓ ' : ''}${label}${sublabel ? ` | ${sublabel}` : ''}`;

test('a refused menu is logged, and the request is over', async () => {
  installFakeHost({ 'qor:ui:dynamic-menu': () => ({ ok: false, error: 'invalid-dynamic-menu' }) });
  // Keeps the expected error out of the test output and records its arguments for the last
  // assertion.
  const log = mock.method(console, 'error', nothing);
  const closed = Promise.withResolvers<boolean>();
  draw({ onSlashPickerOpenChange: closed.resolve });
  fireEvent.click(screen.getByTestId('slash-picker-trigger'));
  // A refusal also has to report the picker as closed, though no menu was ever shown.
  assert.equal(await closed.promise, false);
  assert.deepEqual(log.mock.calls[0]?.arguments, ['[qor] composer menu was refused; nothing opened']);
});
