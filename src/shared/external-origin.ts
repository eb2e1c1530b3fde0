// Requests that reach the host from outside the app windows.
const EXTERNAL_ORIGINS = ['local-api', 'cli', 'plugin-frame'] as const;
export type ExternalOrigin = (typeof EXTERNAL_ORIGINS)[number];

export function isExternalOrigin(value: unknown): value is ExternalOrigin {
  return EXTERNAL_ORIGINS.some((origin) => origin === value);
}
