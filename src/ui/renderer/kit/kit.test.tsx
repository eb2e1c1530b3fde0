/*
 * Checks the kit by what a user or a caller gets: components are rendered into a DOM and queried
 * by role, text or test id, while plain functions are called directly. Two tables of inputs and
 * expected results each produce one test per row. After each test the rendered trees are removed
 * and the mocks undone, so the tests do not depend on one another's state.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { I18nContextProvider } from '../i18n-provider.tsx';
import { invokeErrorMessage, mcpGovernanceErrorCode, stripMcpGovernancePrefix } from './bridge-errors.ts';
import { Button } from './button.tsx';
import { Calendar } from './calendar.tsx';
import { EmptyState } from './empty-state.tsx';
import { ErrorBoundary } from './error-boundary.tsx';
import { formatDuration } from './format-duration.ts';
import { highlightMatches } from './highlight-matches.tsx';
import { marqueeSeconds } from './marquee-text.tsx';
import { Menu, MenuContent, MenuTrigger } from './menu.tsx';
import { blockingOverlaySelector, TEST_IDS } from './test-ids.ts';
import { OverflowMenuContext, ToolbarButton } from './toolbar-button.tsx';

afterEach(() => {
  cleanup();
  mock.restoreAll();
});

test('a failing view is contained, and a retry goes on although its hook fails', async () => {
  // Silences the expected errors and records them, so that the log texts can be checked below.
  const logged = mock.method(console, 'error', () => {});
  const user = userEvent.setup();
  const failure = new Error('broken');
  // View reads this variable at each render, so changing it decides whether the next render
  // throws.
  let broken = true;
  const View = () => {
    if (broken) throw failure;
    return <p>works again</p>;
  };
  const handed: unknown[] = [];
  // Mends the view and then throws, which proves both that the hook runs before the children are
  // rendered again and that its own failure does not stop the retry.
  const onReset = (error: unknown) => {
    handed.push(error);
    broken = false;
    throw new Error('the hook fails too');
  };
  const shown = render(
    <ErrorBoundary boundaryName="pane" onReset={onReset} fallbackTestId="failed">
      <View />
    </ErrorBoundary>,
  );
  assert.ok(screen.getByTestId('failed'));
  await user.click(screen.getByText('Try again'));
  assert.ok(screen.getByText('works again'));
  // The hook was called once and received the error that View had thrown.
  assert.deepEqual(handed, [failure]);
  const texts = logged.mock.calls.map(({ arguments: [text] }) => String(text));
  assert.ok(texts.includes("[qor] render error in boundary='pane':"));
  assert.ok(texts.includes("[qor] onReset hook threw in boundary='pane':"));

  broken = true;
  // The new key makes React mount a fresh boundary instead of updating the old one. It has no
  // onReset, so reloading is the only button expected.
  shown.rerender(
    <ErrorBoundary key="other" compact>
      <View />
    </ErrorBoundary>,
  );
  assert.deepEqual(
    screen.getAllByRole('button').map((button) => button.textContent),
    ['Reload window'],
  );
});

test('a button lends its look to another element', () => {
  render(
    <Button asChild variant="link">
      <a href="#there">There</a>
    </Button>,
  );
  const link = screen.getByRole('link');
  // With asChild the anchor itself takes the button's classes; no button element is wrapped around
  // it.
  assert.equal(link.tagName, 'A');
  assert.match(link.className, /hover:underline/);
});

test('an empty state shows only the parts it was given', () => {
  // An empty description must act like a missing one, without leaving an empty paragraph.
  const { container, rerender } = render(<EmptyState title="No files" description="" />);
  assert.equal(container.querySelector('[data-empty-state-description]'), null);
  assert.equal(screen.queryByRole('button'), null);
  rerender(<EmptyState title="No files" description="Add one" links={[{ label: 'Learn more' }]} />);
  assert.equal(container.querySelector('[data-empty-state-description]')?.textContent, 'Add one');
  assert.equal(screen.getByRole('button').textContent, 'Learn more');
});

test('a text moves only when it does not fit, and never hastily', () => {
  // One pixel too wide still counts as fitting. At 102 the text moves, but 126 / 40 / 0.84 is only
  // 3.75 seconds, so the minimum of 8 applies. At 400 the result is 424 / 40 / 0.84, about 12.62.
  assert.equal(marqueeSeconds(101, 100), undefined);
  assert.equal(marqueeSeconds(102, 100), 8);
  assert.equal(marqueeSeconds(400, 100)?.toFixed(2), '12.62');
});

// Each row gives the text, the query, the options and the marked pieces. The row with "a.b" shows
// that a dot in the query matches a dot alone, not any character.
for (const [text, query, options, expected] of [
  ['aAa', 'a', {}, ['a', 'A', 'a']],
  ['Abc', 'a', { caseSensitive: true }, []],
  ['İstanbul ist', 'ist', {}, ['ist']], // lower-casing "İ" makes it longer
  ['a.b axb', 'a.b', {}, ['a.b']],
  ['', 'a', {}, []],
  ['a', '', {}, []],
] as const) {
  test(`matches of "${query}" in "${text}"`, () => {
    const { container } = render(<p>{highlightMatches(text, query, options)}</p>);
    assert.deepEqual(
      [...container.querySelectorAll('mark')].map((mark) => mark.textContent),
      expected,
    );
    // Marking must not lose or repeat a character. Rows with an empty text or query are left out,
    // because the function then returns null and nothing is shown.
    if (text && query) assert.equal(container.textContent, text);
  });
}

test('a folded toolbar button is a menu item that leaves the menu open', async () => {
  const user = userEvent.setup();
  const clicked = mock.fn();
  // The same element is rendered twice below, once in the open and once inside
  // OverflowMenuContext, so a difference in behaviour can come only from the context.
  const button = (
    <ToolbarButton menuLabel="Usage" onClick={clicked}>
      U
    </ToolbarButton>
  );
  render(
    <>
      {button}
      <Menu>
        <MenuTrigger>more</MenuTrigger>
        <MenuContent>
          <OverflowMenuContext value>{button}</OverflowMenuContext>
        </MenuContent>
      </Menu>
    </>,
  );
  // Outside the menu the label is not shown as text, and the menu's content is not rendered while
  // it is closed.
  assert.equal(screen.queryByText('Usage'), null);
  await user.click(screen.getByText('more'));
  await user.click(screen.getByRole('menuitem'));
  assert.equal(clicked.mock.callCount(), 1);
  // Finding the item again after the click proves that the menu stayed open. Its text is the
  // button's own "U" followed by the label "Usage".
  assert.equal(screen.getByRole('menuitem').textContent, 'UUsage');
});

test('the calendar speaks the language of the interface and begins weeks on Sunday', async () => {
  // Months count from zero in Date, so this is March 2026. The first column heading expected is
  // the Korean short name for Sunday.
  const { container } = render(
    <I18nContextProvider locale="ko" setLocale={() => {}}>
      <Calendar month={new Date(2026, 2, 1)} />
    </I18nContextProvider>,
  );
  // Lets pending promises and the state updates they cause settle before the DOM is read.
  await act(async () => {});
  assert.equal(container.querySelector('th')?.textContent, '일');
  assert.match(container.textContent ?? '', /2026/);
});

test('the tour card does not block its own shortcut; an open dialog does', () => {
  document.body.innerHTML = `<div role="dialog" data-state="open" data-testid="${TEST_IDS.spotlightTourCard}"></div>`;
  assert.equal(document.querySelector(blockingOverlaySelector), null);
  // Adds a second dialog beside the tour card, which shows that the exception covers that card
  // alone and not the page it is on.
  document.body.innerHTML += '<div role="alertdialog" data-state="open"></div>';
  assert.ok(document.querySelector(blockingOverlaySelector));
  // This markup was not made by render, so cleanup would leave it for the next test.
  document.body.innerHTML = '';
});

test('errors of the bridge lose their wrapping', () => {
  // Has the form in which Electron reports an error thrown by a main process handler.
  const wrapped = (text: string) => new Error(`Error invoking remote method 'qor:mcp:add': Error: ${text}`);
  assert.equal(invokeErrorMessage(wrapped('no such server')), 'no such server');
  assert.equal(invokeErrorMessage('text'), undefined);
  const code = 'mcp-governance-unapproved-server';
  // The code counts alone or with a colon and details after it; a longer word that merely begins
  // with it does not.
  assert.deepEqual([code, `${code}: mail`, `${code}s`].map(wrapped).map(mcpGovernanceErrorCode), [
    code,
    code,
    undefined,
  ]);
  // A message that is nothing but the code becomes empty, and one without the code stays as it is.
  assert.deepEqual([code, `${code}: mail`, 'mail'].map(stripMcpGovernancePrefix), ['', 'mail', 'mail']);
});

// Many rows sit at the edges between formats: 99 and 100 ms on either side of the shortest exact
// value, 59,980 and 3,599,990 ms where rounding lifts a value into the next unit.
for (const [ms, expected] of [
  [undefined, '0s'],
  [-5, '0s'],
  [99, '<0.1s'],
  [100, '0.1s'],
  [1500, '1.5s'],
  [59_980, '1m 0s'],
  [125_000, '2m 5s'],
  [125_500, '2m 5.5s'],
  [119_970, '2m 0s'],
  [3_599_990, '1h 00m'],
  [3_725_000, '1h 02m'],
  [7_199_000, '2h 00m'],
] as const) {
  test(`${ms} ms read ${expected}`, () => assert.equal(formatDuration(ms), expected));
}
