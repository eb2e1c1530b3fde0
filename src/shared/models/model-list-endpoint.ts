/*
 * Derives the address of a model list from a base address and throws a CodedError for one that it
 * cannot accept.
 */
import { CodedError } from '../coded-error.ts';

/** Where a vendor's models are listed, from the address that its calls go to. */
export function modelListEndpointFromBaseUrl(baseUrl: string): string {
  const refuse = (message: string) => new CodedError('invalid-model-list-endpoint', message);
  const url = URL.parse(`${baseUrl.trim().replace(/\/+$/, '')}/`);
  if (!url) throw refuse('baseUrl is not a valid URL');
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw refuse('baseUrl must use http or https');
  if (url.username || url.password) throw refuse('baseUrl must not include embedded credentials');
  const path = url.pathname.replace(/\/+$/, '');
  url.pathname = path.endsWith('/models') ? path : `${path}/models`;
  url.search = '';
  url.hash = '';
  return url.href;
}
