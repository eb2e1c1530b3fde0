// What a page wants to have dragged. An agent drops it elsewhere in the same page, so nothing may come along that leads
// to another site or to the user's files.
import { listOf, numberFrom, oneOf, type Parser, recordOf, text, textUpTo } from '../../../shared/record-parser.ts';
import { BrowserActionError } from '../contracts.ts';
import { browserOrigin } from './browser-origin.ts';

export interface InterceptedDragItem {
  readonly mimeType: 'text/plain' | 'text/html' | 'text/uri-list';
  readonly data: string;
  readonly title?: string;
  readonly baseURL?: string;
}
/**
 * Frozen down to the items, with the mask resolved to real operations, so -1 does not occur here.
 */
export interface InterceptedDrag {
  readonly items: readonly InterceptedDragItem[];
  readonly dragOperationsMask: number;
}

const MAX_ITEMS = 16;
const MAX_BYTES = 65_536;
/**
 * Together 19. The range up to 19 also holds numbers with the bits 4 and 8, so the range alone
 * does not settle a mask.
 */
const ALL_OPERATIONS = 1 | 2 | 16; // copy, link, move

/**
 * Narrows a text parser: a lone surrogate or a NUL gives undefined, as does whatever the inner
 * parser refuses. An empty text passes.
 */
const withoutNul =
  (parse: Parser<string>): Parser<string> =>
  (value) => {
    const given = parse(value);
    return given?.isWellFormed() && !given.includes('\0') ? given : undefined;
  };

const parsePayload = recordOf<{ items: InterceptedDragItem[]; files?: never[]; dragOperationsMask: number }>(
  {
    items: listOf(
      recordOf<InterceptedDragItem>(
        {
          mimeType: oneOf('text/plain', 'text/html', 'text/uri-list'),
          data: withoutNul(text),
          title: withoutNul(textUpTo(512)),
          baseURL: textUpTo(2048),
        },
        ['title', 'baseURL'],
      ),
      MAX_ITEMS,
    ),
    files: listOf<never>(() => undefined, 0),
    dragOperationsMask: numberFrom(-1, ALL_OPERATIONS),
  },
  ['files'],
);

/** Throws unless the page's own texts and addresses are all that is dragged. */
export function parseInterceptedDragData(payload: unknown, pageUrl: string): InterceptedDrag {
  const origin = browserOrigin(pageUrl);
  const drag = parsePayload(payload);
  // Without an origin of its own the page is refused here, because further down an address without
  // an origin would equal it, null being null.
  if (!origin || !drag || drag.items.length === 0) throw refusal();
  const mask = drag.dragOperationsMask === -1 ? ALL_OPERATIONS : drag.dragOperationsMask;
  // Each bit has to be a known one: 4 & ~19 leaves 4 and is refused, 3 & ~19 leaves 0 and passes.
  if (!Number.isInteger(mask) || mask < 1 || (mask & ~ALL_OPERATIONS) !== 0) throw refusal();

  const isOfPage = (address: string) => browserOrigin(address) === origin;
  let bytes = 0;
  for (const { mimeType, data, title = '', baseURL } of drag.items) {
    // The sum runs over all items, so the limit holds for the whole drag and not for each item.
    bytes += Buffer.byteLength(data) + Buffer.byteLength(title) + Buffer.byteLength(baseURL ?? '');
    const links =
      mimeType === 'text/uri-list' ? data.split(/\r?\n/).filter((line) => line && !line.startsWith('#')) : [];
    // Relative addresses resolve against the base, so it must be of the page's origin like the
    // links themselves.
    if (baseURL !== undefined) links.push(baseURL);
    if (bytes > MAX_BYTES || !links.every(isOfPage)) throw refusal();
  }
  return Object.freeze({
    items: Object.freeze(drag.items.map((item) => Object.freeze(item))),
    dragOperationsMask: mask,
  });
}

const refusal = () =>
  new BrowserActionError('invalid-drag-data', 'the page drags something that may not be dropped; no drop was sent');
