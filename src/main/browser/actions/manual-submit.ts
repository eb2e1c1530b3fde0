// Paying, and what cannot be taken back, is done by the user himself. A page is asked what the control says and what else
// can be pressed in its form, for a form is also sent by a button that says nothing of it.
import { BrowserActionError } from '../contracts.ts';

/** What a control and the form or dialog around it say of themselves. */
export interface ActivationWords {
  readonly isButton: boolean;
  readonly words: string;
  readonly form: { readonly name: string; readonly buttons: readonly string[] } | null;
}

const PAYMENT_OR_IRREVERSIBLE = new RegExp(
  [
    /\bpay(?:[\s_-]*(?:now|securely|with|and|bill|invoice))?\b/,
    /\b(?:place|submit|complete|confirm)[\s_-]*(?:(?:your|my|the)[\s_-]*)?(?:order|purchase|payment|booking)\b/,
    /\b(?:buy|purchase|order|donate|subscribe)[\s_-]*(?:it[\s_-]*)?now\b/,
    /\b(?:make|authori[sz]e|send)[\s_-]*(?:a[\s_-]*)?payment\b/,
    /\b(?:send|transfer|wire)[\s_-]*(?:money|funds)\b/,
    /\b(?:delete|close|deactivate|terminate)[\s_-]*(?:(?:your|my|this|the)[\s_-]*)?account\b/,
    /\bdelete[\s_-]*(?:permanently|forever)\b|\bpermanently[\s_-]*delete\b/,
    /결제(?:하기|$|\s)|(?:구매|주문)(?:하기|[\s]*(?:완료|확정))|바로[\s]*구매|송금|이체하기|후원하기|(?:계정|영구)[\s]*삭제|회원[\s]*탈퇴/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
);
const PAYMENT_FORM = /\b(?:payment|checkout|billing|credit[\s_-]*card|card[\s_-]*details)\b|결제|카드[\s]*정보/i;

/** `strict`: the key sends the form wherever in it the focus is. */
export function assertNotManual(target: ActivationWords | null, strict: boolean): void {
  if (!target)
    throw new BrowserActionError(
      'activation-unavailable',
      'cannot verify the current activation target; select an ordinary control explicitly',
    );
  const { isButton, words, form } = target;
  const isManual =
    (isButton && PAYMENT_OR_IRREVERSIBLE.test(words)) ||
    (form !== null &&
      (strict || isButton) &&
      (PAYMENT_FORM.test(form.name) || form.buttons.some((button) => PAYMENT_OR_IRREVERSIBLE.test(button))));
  if (isManual)
    throw new BrowserActionError(
      'manual-submit-required',
      'refused: payment or irreversible submission is a user action; the user completes it themselves',
    );
}
