/*
 * Checks the shared settings blocks through what a user can reach: roles, labels, keys and form
 * events. Most tests render a block, act on it and compare what was collected with one expected
 * list, so the order of the steps is part of the check. The chart is tested as a plain function.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { useState } from 'react';
import { CommittedTextField } from './committed-text-field.tsx';
import { EnvForcedNote } from './env-forced-note.tsx';
import { PickList } from './pick-list.tsx';
import { RadioButtons } from './radio-buttons.tsx';
import { sparklinePath } from './sparkline.tsx';
import { useDebouncedCallback } from './use-debounced-callback.ts';

// Testing Library cleans up by itself only where it finds a global afterEach. Here it is imported,
// and without this line later queries would also find the elements of earlier tests.
afterEach(cleanup);

test('keys go round the choices that can be made, and choose them', () => {
  // The middle choice is disabled, so each move between neighbours has to skip it.
  const options = ['a', 'b', 'c'].map((value) => ({ value, label: value, disabled: value === 'b' }));
  const Group = () => {
    // Matches none of the options, so the group starts with nothing chosen.
    const [value, setValue] = useState('own');
    return <RadioButtons label="Group" {...{ options, value }} onChange={setValue} />;
  };
  render(<Group />);
  // The radio buttons that the Tab key can reach; the group should offer one.
  const reached = () => screen.getAllByRole<HTMLButtonElement>('radio').filter(({ tabIndex }) => tabIndex === 0);
  assert.deepEqual(
    reached().map(({ textContent }) => textContent),
    ['a'],
    'the first while none holds',
  );
  // From a, right skips b and reaches c, down wraps to a, and left wraps back to c. Home and End
  // go to a and c, and x changes nothing.
  const chosen = ['ArrowRight', 'ArrowDown', 'ArrowLeft', 'Home', 'End', 'x'].map((key) => {
    // Later keys start where the focus went, so the test also depends on the focus moving with the
    // choice.
    const from = document.activeElement?.role === 'radio' ? document.activeElement : reached()[0]!;
    fireEvent.keyDown(from, { key });
    return screen.getByRole('radio', { checked: true }).textContent;
  });
  assert.deepEqual(chosen, ['c', 'a', 'c', 'a', 'c', 'c']);
});

test('a long list is narrowed by typing and picked from by keys', () => {
  // The fifth label begins with a full-width letter, for the search with plain letters further
  // down.
  const options = ['Alpha', 'Beta', 'Gamma', 'Delta', 'Ｅpsilon', 'Zeta', 'Eta', 'Theta'].map((label) => ({
    value: label,
    label,
  }));
  const picked: string[] = [];
  const search = { placeholder: 'Find', noResults: 'Nothing' };
  render(<PickList label="Letters" {...{ options, search }} value="Beta" onPick={(value) => picked.push(value)} />);
  const field = screen.getByRole('combobox');
  // The active option is named by the field's attribute, as the focus stays in the field.
  const active = () => document.getElementById(field.getAttribute('aria-activedescendant')!)?.textContent;
  assert.equal(active(), 'Beta');
  // Spaces and case are ignored, which leaves Beta, Zeta, Eta and Theta. Up from Beta, the first,
  // wraps to Theta, the last.
  fireEvent.change(field, { target: { value: ' ETA ' } });
  fireEvent.keyDown(field, { key: 'ArrowUp' });
  assert.equal(active(), 'Theta');
  fireEvent.keyDown(field, { key: 'Enter' });
  fireEvent.change(field, { target: { value: 'epsi' } });
  fireEvent.click(screen.getByRole('option'));
  fireEvent.change(field, { target: { value: 'omega' } });
  // Nothing matches, so Enter must not add a third pick.
  fireEvent.keyDown(field, { key: 'Enter' });
  assert.deepEqual([picked, screen.getByText('Nothing').tagName], [['Theta', 'Ｅpsilon'], 'P']);
});

test('a text holds once it was committed, and only when it is another', () => {
  const sent: string[] = [];
  render(<CommittedTextField label="Address" value="https://a" onCommit={(text) => sent.push(text)} />);
  const input = screen.getByLabelText<HTMLInputElement>('Address');
  const save = screen.getByRole<HTMLButtonElement>('button');
  assert.equal(save.disabled, true);
  // The first text equals the stored one once trimmed and is not sent. The second is sent without
  // its space, and the field shows it that way too.
  for (const value of [' https://a ', 'https://b ']) {
    fireEvent.change(input, { target: { value } });
    fireEvent.submit(input.form!);
  }
  assert.deepEqual([sent, input.value], [['https://b'], 'https://b']);
});

test('a forced setting names its variable', () => {
  // The second path is forced but has no variable to name, and the DSN asked for below is not in
  // the list; both notes stay empty.
  const forcedPaths = ['llm.pricingOverrides', 'llm.nothing'];
  const note = (settingsPath: string) => {
    const { container } = render(
      <EnvForcedNote {...{ settingsPath, forcedPaths }} messageKey="llmTab.pricingOverridesEnvForced" />,
    );
    return container.textContent;
  };
  assert.match(note('llm.pricingOverrides'), /QOR_PRICING_OVERRIDE/);
  assert.deepEqual([note('llm.nothing'), note('telemetry.sentryDsn')], ['', '']);
});

test('what was put off is done once, by the function of the latest render, or not at all', () => {
  const done: string[] = [];
  let actions!: ReturnType<typeof useDebouncedCallback>;
  const Waiting = ({ name, flushOnUnmount = false }: { name: string; flushOnUnmount?: boolean }) => {
    // The delay is far longer than the test, so the function runs through flush or unmount and not
    // through the timer.
    actions = useDebouncedCallback(() => done.push(name), 100_000, { flushOnUnmount });
    return null;
  };
  const view = render(<Waiting name="a" />);
  act(() => actions.schedule());
  view.rerender(<Waiting name="b" />);
  // The first flush runs the function of render b, though it was scheduled under a. The second
  // finds nothing waiting, and what is scheduled last is dropped by the unmount.
  act(() => {
    actions.flush();
    actions.flush();
    actions.schedule();
  });
  view.unmount();
  // With flushOnUnmount the waiting call is made on leaving, which adds c.
  const leaving = render(<Waiting name="c" flushOnUnmount />);
  act(() => actions.schedule());
  leaving.unmount();
  assert.deepEqual(done, ['b', 'c']);
});

test('a small chart goes through its points', () => {
  // Three points over a width of 100 lie 50 apart. The height of 24 keeps 2 free at either edge,
  // so 0 is at 22, the largest value at 2, and 5 halfway at 12.
  assert.equal(sparklinePath([0, 5, 10], 100, 24), 'M0.0 22.0 L50.0 12.0 L100.0 2.0');
  // A lone zero has no neighbour to space from and no largest value above zero to scale by, yet it
  // must give plain numbers.
  assert.equal(sparklinePath([0], 100, 24), 'M0.0 22.0');
});
