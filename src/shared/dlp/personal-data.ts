import { t } from '../../i18n/translate.ts';
import { scrubSecretsForLLM } from './model-bound-secrets.ts';
import { replaceWholeMatches } from './whole-matches.ts';

export interface PiiPattern {
  readonly kind: 'SSN_KR' | 'EMAIL' | 'PHONE_INTL' | 'PHONE_KR' | 'PHONE_US' | 'CREDIT_CARD';
  readonly nameKey: string;
  /** To be used through `replacePersonalData`, which knows matches that are none. */
  readonly pattern: RegExp;
  readonly valid?: (match: string) => boolean;
  /** Masks a match so that a reader still sees that, say, a phone number stood there. */
  readonly maskShape: (match: RegExpExecArray) => string;
  readonly redactToken: string;
}

const starDigits = (text: string) => text.replace(/\d/g, '*');

// One number can look like several kinds. The first that fits takes it.
export const PII_PATTERNS: readonly PiiPattern[] = [
  {
    kind: 'SSN_KR',
    nameKey: 'be_dlp.patternResidentId',
    pattern: /\b\d{6}-[1-4]\d{6}\b/g,
    maskShape: ([number]) => starDigits(number),
    redactToken: '[REDACTED:SSN]',
  },
  {
    kind: 'EMAIL',
    nameKey: 'be_dlp.patternEmail',
    pattern: /[A-Za-z0-9._%+-]+(?<proof>@[\w.-]+\.\w+)?/g,
    maskShape: (match) => `***${match.groups!['proof']}`,
    redactToken: '[REDACTED:EMAIL]',
  },
  {
    kind: 'PHONE_INTL',
    nameKey: 'be_dlp.patternPhoneNumber',
    pattern: internationalPhonePattern(),
    valid: (match) => !isAddressAfterPlus(match),
    maskShape: ([number]) => starDigits(number),
    redactToken: '[REDACTED:PHONE]',
  },
  {
    kind: 'PHONE_KR',
    nameKey: 'be_dlp.patternPhoneNumber',
    pattern: /01[016-9]-?\d{3,4}-?\d{4}/g,
    maskShape: ([number]) => number.slice(0, 3) + starDigits(number.slice(3)),
    redactToken: '[REDACTED:PHONE]',
  },
  {
    kind: 'PHONE_US',
    nameKey: 'be_dlp.patternPhoneNumber',
    pattern: /(?:\(\d{3}\)\s?|\b\d{3}[-.])\d{3}[-.\s]\d{4}\b/g,
    maskShape: ([number]) => starDigits(number),
    redactToken: '[REDACTED:PHONE]',
  },
  {
    kind: 'CREDIT_CARD',
    nameKey: 'be_dlp.patternCreditCard',
    pattern: /\b(?:\d[ -]?){12,18}\d\b/g,
    valid: luhnValid,
    maskShape: ([number]) => number.replace(/\d(?=(?:[ -]?\d){4})/g, '*'),
    redactToken: '[REDACTED:CC]',
  },
];

/** Only countries whose numbers can be told from other digits are known; separators may stand between any two digits. */
export function internationalPhonePattern(): RegExp {
  const gap = String.raw`[ \t().\-]{0,3}`;
  const digits = (...forms: (string | number)[]) =>
    forms.flatMap((form) => (typeof form === 'number' ? Array<string>(form).fill('[0-9]') : [form])).join(gap);
  const national: Readonly<Record<string, string>> = {
    '1': digits('[2-9]', 2, '[2-9]', 6),
    '44': digits('[1-9]', 9),
    '82': [
      digits('1', '0', 8),
      `(?:${digits('1', '[16-9]')}|2|${digits('[3-6]', 1)})${gap}[0-9]{3,4}${gap}[0-9]{4}`,
    ].join('|'),
    '81': [digits('[7-9]', '0', 8), digits('5', '0', 8), `(?!${digits('5', '0')})${digits('[1-6]', 8)}`].join('|'),
    '(?:33|420|351)': digits('[1-9]', 8),
  };
  const numbers = Object.entries(national).map(([country, forms]) => `${country}${gap}(?:${forms})`);
  const before = String.raw`(?<![\p{L}\p{N}_+.\-])`;
  const after = String.raw`(?![\p{N}_+]|[.\-][\p{L}\p{N}_]|[().\-]{1,3}[0-9])`;
  return new RegExp(String.raw`${before}\+(?:${numbers.join('|')})${after}`, 'gu');
}

function isAddressAfterPlus(match: string): boolean {
  return (
    /^\+\d{1,3}(?:\.\d{1,3}){3}$/.test(match) &&
    match
      .slice(1)
      .split('.')
      .every((part) => Number(part) <= 255)
  );
}

/** The check digit that every payment card number ends with. */
export function luhnValid(text: string): boolean {
  const digits = text.replace(/\D/g, '');
  if (digits.length < 13 || digits.length > 19) return false;
  const sum = Array.from(digits, Number)
    .toReversed()
    .map((digit, place) => digit * (place % 2 === 0 ? 1 : 2))
    .reduce((total, value) => total + (value > 9 ? value - 9 : value), 0);
  return sum % 10 === 0;
}

export function replacePersonalData(
  text: string,
  { kind, pattern, valid }: PiiPattern,
  replace: (match: RegExpExecArray) => string,
): string {
  // The first use of such a pattern prepares it, which takes longer than the rest of a short turn's masking.
  if (kind === 'PHONE_INTL' && !text.includes('+')) return text;
  return replaceWholeMatches(text, pattern, (match) => (valid?.(match[0]) === false ? match[0] : replace(match)));
}

export interface MaskedText {
  masked: string;
  /** What was found, in the words of the interface. */
  detections: string[];
}

/** Credentials always go; personal data goes too unless the caller says that the user does not want that. */
export function maskSensitiveData(text: string, options: { pii?: boolean } = {}): MaskedText {
  let masked = scrubSecretsForLLM(text);
  const detections = new Set<string>();
  if (masked !== text) detections.add(t('be_dlp.patternCredential'));
  for (const row of options.pii === false ? [] : PII_PATTERNS) {
    const before = masked;
    masked = replacePersonalData(before, row, row.maskShape);
    if (masked !== before) detections.add(t(row.nameKey));
  }
  return { masked, detections: [...detections] };
}

let readPolicy = () => false;

/** Tells this process how to ask whether the user wants personal data masked where that is a choice. */
export function initPiiRedactionPolicy(read: () => boolean): void {
  readPolicy = read;
}

export function isPiiRedactionEnabled(): boolean {
  return readPolicy();
}
