/*
 * Tests the rules for what is left to the user: fields that agents don't fill in, names that are
 * hidden because they could tell what was typed, and buttons that are not pressed for him. The
 * first test works on bare attribute maps. The table after it describes a press by its target and
 * a strict flag, and makes one test of each row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertNotManual } from './manual-submit.ts';
import { isRedacted, sensitiveFieldKind } from './sensitive-fields.ts';

test('what a user types himself is told from ordinary fields', () => {
  // Case and outer spaces don't matter in the type, and autocomplete is judged word by word:
  // "billing CC-Number" counts because its second word starts with cc- once in lower case.
  for (const [attributes, kind] of [
    [{ type: ' PassWord ' }, 'a password field'],
    [{ autocomplete: 'billing CC-Number' }, 'a payment card field'],
    [{ autocomplete: 'one-time-code' }, 'a one-time code field'],
    [{ autocomplete: 'new-password' }, 'a password field'],
    [{ type: 'text', autocomplete: 'email' }, undefined],
  ] as const)
    assert.equal(sensitiveFieldKind(new Map(Object.entries(attributes))), kind);
  const shown = { role: 'button', name: 'Send' };
  assert.equal(isRedacted(new Map(), shown), false);
  // One telling attribute is enough, however harmless the role and name are. The last case is
  // hidden for its role alone, whatever the name says.
  assert.equal(isRedacted(new Map([['id', 'api_key']]), shown), true);
  assert.equal(isRedacted(new Map(), { role: 'link', name: '인증 코드' }), true);
  assert.equal(isRedacted(new Map(), { role: 'searchbox', name: 'Search' }), true);
});

const button = (words: string) => ({ isButton: true, words, form: null });
const inForm = (isButton: boolean, name: string, ...buttons: string[]) => ({
  isButton,
  words: '',
  form: { name, buttons },
});

// Each row holds the title, the target, the strict flag and whether the press is refused. The same
// field beside a paying button stands here twice: it is refused only when strict, as for Enter,
// which could submit the form.
for (const [name, target, strict, isRefused] of [
  ['a button that pays', button('Pay now'), false, true],
  ['a button that pays, by its id', button('  btn-place-order'), false, true],
  ['a button that deletes the account', button('Delete my account'), false, true],
  ['결제하기', button('결제하기'), false, true],
  ['a button that goes on', button('Continue to PayPal'), false, false],
  ['a list of orders', button('Purchase history, payment methods, order 66'), false, false],
  ['a link that speaks of paying', { ...button('Pay now'), isButton: false }, false, false],
  ['any button beside one that pays', inForm(true, '', 'Place your order'), false, true],
  ['a field beside a button that pays', inForm(false, '', 'Place your order'), false, false],
  ['Enter in a field beside a button that pays', inForm(false, '', 'Place your order'), true, true],
  ['Enter in a payment form', inForm(false, 'checkout', 'OK'), true, true],
  ['Enter in a search form', inForm(false, 'search', 'Go'), true, false],
] as const)
  test(`${name} ${isRefused ? 'is left to the user' : 'can be pressed'}`, () => {
    const press = () => assertNotManual(target, strict);
    if (isRefused) assert.throws(press, { code: 'manual-submit-required' });
    else press();
  });

// Without a target the press fails with a code of its own, so not knowing is never taken for
// permission.
test('nothing is pressed when nobody knows what has the focus', () =>
  assert.throws(() => assertNotManual(null, true), { code: 'activation-unavailable' }));
