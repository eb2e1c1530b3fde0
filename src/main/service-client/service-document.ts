/*
 * Turns the service's JSON into a checked document and reads response bodies under a size cap.
 * Paths are resolved against the base and moves are reduced to bare origins, so the result holds
 * absolute URLs that callers can fetch directly. One bad field rejects the whole document.
 */
import { errorMessageOf } from '../../shared/error-message.ts';
import { isRecord } from '../../shared/is-record.ts';
import { isLoopbackHost, type OriginRules, ServiceClientError, validateServiceOrigin } from './service-origin.ts';

// What the service says about itself. It may name paths of its own and another origin that it moves to or came from,
// nothing else: so no document can send a request to a third party.

export interface ServiceDocument {
  /**
   * After parsing this is a full URL, although the JSON holds only a path.
   */
  announcements?: string;
  telemetry?: string;
  movedTo?: string;
  movedFrom?: string;
}

export const SERVICE_DOCUMENT_PATH = '/qor-service.json';

export function parseServiceDocument(json: unknown, base: string, rules: OriginRules = {}): ServiceDocument {
  const documentUrl = base + SERVICE_DOCUMENT_PATH;
  if (!isRecord(json) || json.schemaVersion !== 1) {
    throw new ServiceClientError(`${documentUrl}: not a schemaVersion 1 service document`);
  }
  const refuse = (field: string, reason: string) => new ServiceClientError(`${documentUrl}: ${field} ${reason}`);

  const path = (field: 'announcements' | 'telemetry') => {
    // An explicit null counts the same as a missing field.
    const value = json[field] ?? undefined;
    if (value === undefined) return {};
    // One leading slash is required. `//host/x` would name another host, and URL parsing reads a
    // backslash as a slash, so both are refused.
    if (typeof value !== 'string' || !/^\/(?!\/)[^\\]*$/.test(value)) {
      throw refuse(field, 'must be a path on the service origin');
    }
    const url = URL.parse(value, base);
    // Catches what the pattern lets through: URL parsing drops tabs and line breaks, so a slash, a
    // tab and a slash become `//`. `base` must have no trailing slash, or nothing would match
    // here.
    if (url?.origin !== base) throw refuse(field, 'leaves the service origin');
    return { [field]: url.href };
  };
  const origin = (field: 'movedTo' | 'movedFrom') => {
    const value = json[field] ?? undefined;
    if (value === undefined) return {};
    if (typeof value !== 'string') throw refuse(field, 'must be a URL');
    return { [field]: validateServiceOrigin(value, rules) };
  };

  const document: ServiceDocument = {
    ...path('announcements'),
    ...path('telemetry'),
    ...origin('movedTo'),
    ...origin('movedFrom'),
  };
  const { movedTo } = document;
  // `validateServiceOrigin` restricts loopback only for http, so an https loopback origin gets
  // this far.
  if (movedTo && !rules.allowLoopbackHttp && isLoopbackHost(new URL(movedTo).hostname)) {
    throw refuse('movedTo', 'must not lead to this machine');
  }
  return document;
}

export async function readCappedJson(response: Response, url: string, cap: number): Promise<unknown> {
  const tooLarge = () => new ServiceClientError(`${url}: larger than ${cap} bytes`);
  // A missing header becomes 0 and an unreadable one NaN. Both pass, and the count in the loop
  // below decides.
  if (Number(response.headers.get('content-length')) > cap) {
    await response.body?.cancel();
    throw tooLarge();
  }
  if (!response.body) throw new ServiceClientError(`${url}: empty response`);
  const pieces: Uint8Array[] = [];
  let total = 0;
  // To leave the loop cancels the rest.
  for await (const piece of response.body as ReadableStream<Uint8Array>) {
    total += piece.byteLength;
    if (total > cap) throw tooLarge();
    pieces.push(piece);
  }
  try {
    // The pieces are joined before decoding, since a character may be split between two of them.
    return JSON.parse(Buffer.concat(pieces).toString('utf8'));
  } catch (error) {
    throw new ServiceClientError(`${url}: ${errorMessageOf(error)}`);
  }
}
