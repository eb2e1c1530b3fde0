/*
 * Drives the pricing editor and the catalog panel through a rendered settings page whose backend
 * answers can be replaced per test. The pricing tests follow edits up to the patches that were
 * saved. The catalog tests compare the switch and the message for each situation.
 */
import { act, cleanup, fireEvent, screen } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { renderPage } from '../settings.fixture.tsx';
import { ModelCatalogPanel } from './model-catalog-panel.tsx';
import { PricingOverridesEditor } from './pricing-overrides-editor.tsx';

// Removes each rendered page, since leftovers in the shared document would make the single-element
// queries find duplicates.
afterEach(cleanup);

/**
 * The cache price has no input in the editor. It is here to show that saving another price carries
 * it along.
 */
const override = { vendor: 'openai', model: 'm', inputPer1M: 1, outputPer1M: 2, cacheReadPer1M: 0.1 };
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });

test('prices are corrected row by row; what is typed outlives other news, and hidden prices stay', async () => {
  const { saved, announce } = await renderPage(PricingOverridesEditor, {
    settings: { llm: { pricingOverrides: [override] } },
  });
  // Finds a field by its label, which works only while a single row is shown, as two rows would
  // match twice.
  const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } });
  assert.equal(button('Save').disabled, true);
  // An emptied price makes the row incomplete and must block saving; it must not count as zero.
  type('Output', '');
  assert.equal(button('Save').disabled, true);
  type('Output', '3.5');
  // A settings change that leaves the prices alone arrives while 3.5 is typed but unsaved, and
  // must not reset the field.
  await announce({ chat: { autoCompact: false } });
  await act(async () => fireEvent.click(button('Save')));
  assert.deepEqual(saved, [{ llm: { pricingOverrides: [{ ...override, outputPer1M: 3.5 }] } }]);
  assert.equal(button('Save').disabled, true);
  // Deleting only changes the rows on screen. The empty list reaches the settings with the second
  // save.
  fireEvent.click(button('Delete'));
  assert.equal(button('Save').disabled, false);
  await act(async () => fireEvent.click(button('Save')));
  assert.deepEqual(saved[1], { llm: { pricingOverrides: [] } });
});

test('prices that the environment sets cannot be edited', async () => {
  await renderPage(PricingOverridesEditor, { answers: { 'qor:settings:env-forced': () => ['llm.pricingOverrides'] } });
  assert.equal(button('Add').disabled, true);
  screen.getByText(/QOR_PRICING_OVERRIDE/);
});

/**
 * The panel is expected to show the date part and the first twelve characters of the hash.
 */
const catalog = { sha256: 'abcdef0123456789', provenance: { fetchedAt: '2026-03-01T10:00:00Z' } };
// Each row gives the name, the replaced answers, whether the switch is on, whether it is disabled,
// and the text to find.
for (const [name, answers, isOn, isFixed, text] of [
  ['refreshes itself', {}, true, false, /2026-03-01 \(abcdef012345\)/],
  ['is pinned', { 'qor:settings:env-forced': () => ['llm.modelCatalogRefresh'] }, false, true, /QOR_MODEL_CATALOG/],
  [
    'is kept by the organization',
    { 'qor:llm:get-model-catalog': () => ({ ok: true, catalog, refreshPolicy: 'off' }) },
    false,
    true,
    /organization/,
  ],
  [
    'cannot be read',
    { 'qor:llm:get-model-catalog': () => ({ ok: false, error: 'x' }) },
    true,
    true,
    /could not be read/,
  ],
  [
    'cannot be changed',
    { 'qor:settings:update': () => ({ ok: false, error: 'x' }) },
    true,
    false,
    /could not be saved/,
  ],
] as const) {
  test(`the catalogue ${name}`, async () => {
    const usual = { 'qor:llm:get-model-catalog': () => ({ ok: true, catalog }) };
    await renderPage(ModelCatalogPanel, { answers: { ...usual, ...answers } as never });
    const control = screen.getByRole<HTMLButtonElement>('switch');
    // Only this case clicks. The refused update should leave the switch on and usable, with the
    // error shown.
    if (name === 'cannot be changed') await act(async () => fireEvent.click(control));
    assert.deepEqual(
      [control.ariaChecked ?? control.getAttribute('aria-checked'), control.disabled],
      [String(isOn), isFixed],
    );
    screen.getByText(text);
  });
}

test('nobody is offered updates of the catalogue that come from nowhere', async () => {
  const answer = { ok: true, catalog, refreshPolicy: 'no-source' };
  await renderPage(ModelCatalogPanel, { answers: { 'qor:llm:get-model-catalog': () => answer } as never });
  // The catalog's date must still appear, so the missing switch is not just a panel that failed to
  // load.
  screen.getByText(/2026-03-01/);
  assert.equal(screen.queryByRole('switch'), null);
});
