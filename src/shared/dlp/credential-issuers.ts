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
