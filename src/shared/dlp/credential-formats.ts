import { escapeRegExp } from '../escape-regexp.ts';
import type { CredentialIssuer } from './credential-issuers.ts';
import { wholeMatches } from './whole-matches.ts';

interface FormatRow {
  readonly issuer: CredentialIssuer;
  readonly prefixes: readonly string[];
  readonly pattern: RegExp;
}

export interface CredentialFormat extends FormatRow {
  /** Accepts any of the prefixes at exactly one position. */
  readonly lead: RegExp;
}

const oneOf = (prefixes: readonly string[]) => `(?:${prefixes.map(escapeRegExp).join('|')})`;

function format(issuer: CredentialIssuer, prefixes: readonly string[], body: string): FormatRow {
  return { issuer, prefixes, pattern: new RegExp(`(?<![A-Za-z0-9])${oneOf(prefixes)}${body}`, 'g') };
}

// The tokens that vendors mark with a prefix of their own. Where one prefix continues another, the longer one comes
// first: it names the issuer.
export const FORMAT_ROWS: readonly FormatRow[] = [
  format('github', ['ghp_', 'gho_', 'ghu_', 'ghs_', 'ghr_'], '[A-Za-z0-9]{36,}'),
  // File names can begin like this one, so only the whole structure counts.
  format('github', ['ghs_'], String.raw`[A-Za-z0-9]+_eyJ[\w-]+(?<proof>\.[\w-]+\.[\w-]+)?`),
  format('github', ['github_pat_'], '[A-Za-z0-9]{22}_[A-Za-z0-9]{59,}'),
  format('gitlab', ['glpat-', 'gldt-', 'glrt-', 'glptt-', 'glcbt-', 'glsoat-'], String.raw`[\w-]{20,}(?:\.[\w-]+)*`),
  format('npm', ['npm_'], '[A-Za-z0-9]{36,}'),
  format('slack', ['xoxb-', 'xoxp-', 'xoxa-', 'xoxr-', 'xoxs-', 'xoxo-', 'xoxc-'], String.raw`\d{6,}-[A-Za-z0-9-]{8,}`),
  format('slack', ['xapp-'], String.raw`\d-[A-Z0-9]+-\d+-[A-Za-z0-9]+`),
  format('aws', ['AKIA', 'ASIA'], '[A-Z0-9]{16,}'),
  format('google', ['AIza'], String.raw`[\w-]{35,}`),
  format('anthropic', ['sk-ant-'], String.raw`(?:api|admin|oat|ort|sid)\d\d-[\w-]{32,}`),
  format('openai', ['sk-proj-', 'sk-svcacct-', 'sk-admin-'], String.raw`[\w-]{40,}`),
  format('openai', ['sk-'], '[A-Za-z0-9]{48,}'),
  format('openai', ['sk-'], String.raw`(?<proof>[\w-]*?T3BlbkFJ)?[\w-]*`),
  format('stripe', ['sk_live_', 'sk_test_', 'pk_live_', 'pk_test_', 'rk_live_', 'rk_test_'], '[A-Za-z0-9]{24,}'),
  format('jwt', ['eyJ'], String.raw`[\w-]{5,}(?<proof>\.[\w-]{5,}\.[\w-]{5,})?`),
];

export const CREDENTIAL_FORMATS: readonly CredentialFormat[] = FORMAT_ROWS.map((row) => ({
  ...row,
  lead: new RegExp(oneOf(row.prefixes), 'y'),
}));

export const CREDENTIAL_FORMAT_PREFIXES = FORMAT_ROWS.map(({ prefixes }) => prefixes);

/** The credential that a text holds first, named by its prefix, which can be shown where the credential cannot. */
export function reservedPrefixIn(text: string): { prefix: string; issuer: CredentialIssuer } | null {
  let first: { at: number; format: CredentialFormat } | undefined;
  for (const format of CREDENTIAL_FORMATS) {
    const match = wholeMatches(text, format.pattern).next().value;
    if (match && (!first || match.index < first.at)) first = { at: match.index, format };
  }
  if (!first) return null;
  const { issuer, lead } = first.format;
  lead.lastIndex = first.at;
  const prefix = lead.exec(text)?.[0];
  if (prefix === undefined) throw new Error(`credential format of ${issuer} matched without its prefix`);
  return { prefix, issuer };
}
