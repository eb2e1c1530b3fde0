export const CREDENTIAL_ISSUERS = [
  'github',
  'gitlab',
  'npm',
  'slack',
  'aws',
  'google',
  'openai',
  'anthropic',
  'stripe',
  'jwt',
] as const;

export type CredentialIssuer = (typeof CREDENTIAL_ISSUERS)[number];

export function isCredentialIssuer(value: unknown): value is CredentialIssuer {
  return (CREDENTIAL_ISSUERS as readonly unknown[]).includes(value);
}

/** What a text that holds such a credential looks like, in the words of a message. */
export const CREDENTIAL_ISSUER_NAMES: Readonly<Record<CredentialIssuer, string>> = {
  github: 'a GitHub token',
  gitlab: 'a GitLab token',
  npm: 'an npm token',
  slack: 'a Slack token',
  aws: 'an AWS access key',
  google: 'a Google API key',
  openai: 'an OpenAI API key',
  anthropic: 'an Anthropic API key',
  stripe: 'a Stripe key',
  jwt: 'a JSON Web Token',
};
