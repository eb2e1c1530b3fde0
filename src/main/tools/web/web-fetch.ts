/*
 * Fetches one web page for the model and answers with JSON: Markdown for HTML, plain text for
 * other readable types. `execute` hands the address to `readPage`, which follows the request
 * through authorisation, type check, limited reading, decoding and conversion. Whatever throws on
 * the way ends in `failureOf`, so a failed read comes back as an error result and not as an
 * exception. The approval functions look at the same address and private network flag that the
 * request uses.
 */
import { t } from '../../../i18n/runtime.ts';
import type { ApprovalMemoryScope } from '../../../shared/approval.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { readBoundedTextWindow } from '../../../shared/text-window.ts';
import { safeFetch, type SafeFetchOptions } from '../../permissions/network/safe-fetch.ts';
import { TOOL_RESULT_ARTIFACT_MAX_BYTES } from '../../sessions/artifacts/tool-result-artifacts.ts';
import type {
  ToolExecutionContext,
  ToolExecutionResult,
  ToolInput,
  ToolRecord,
} from '../../tool-execution/contracts.ts';
import { createDynamicTool } from '../../tool-execution/registry/tool-record.ts';
import { htmlToMarkdown } from './html-markdown.ts';
import { classifyContentType, type ContentClass, decodeBody, mimeTypeOf, saysNothing } from './page-content.ts';
import { readLimitedBody } from './read-limited-body.ts';

const HEADERS = {
  'User-Agent': 'Qor-Assistant/0.1.0',
  Accept: 'text/html,application/xhtml+xml,text/plain;q=0.9,application/json;q=0.9,application/xml;q=0.8,*/*;q=0.5',
};

const EXCERPT_CHARS = 1_000;

/** The answer came, and is not what was asked for. */
class WebFetchFailure extends Error {
  /**
   * Holds the start of an error page, so that the model can see what the site said beside the
   * status.
   */
  readonly excerpt: string | undefined;

  constructor(message: string, excerpt?: string) {
    super(message);
    this.excerpt = excerpt;
  }
}

/**
 * The two parts of the connection that a caller may replace; with none given, `safeFetch` gets
 * neither and uses its own.
 */
type Connection = Pick<SafeFetchOptions, 'fetchImpl' | 'resolveHost'>;

export function webFetchTool(connection: Connection = {}): ToolRecord {
  return createDynamicTool({
    name: 'web_fetch',
    description: t('be_tools.webFetchDescription'),
    source: 'builtin',
    category: 'network',
    arbitraryEgress: true,
    isReadOnly: () => true,
    // The flag is part of the key, so the same address with and without private network access
    // gives two different keys.
    approvalCacheKey: (input) => JSON.stringify([input['url'], reachesPrivateNetworks(input)]),
    approvalMemoryScope: webFetchMemoryScope,
    jsonSchema: {
      type: 'object',
      required: ['url'],
      properties: {
        url: { type: 'string', description: t('be_tools.webFetchUrlDescription') },
        allowPrivateNetwork: { type: 'boolean', description: t('be_tools.webFetchAllowPrivateNetworkDescription') },
      },
    },
    async execute(input, context) {
      const url = input['url'] as string;
      try {
        return { output: await readPage(url, reachesPrivateNetworks(input), context, connection), isError: false };
      } catch (error) {
        return failureOf(url, error);
      }
    },
  });
}

/**
 * Only the boolean true counts; the string "true" or a 1 leaves private networks closed.
 */
const reachesPrivateNetworks = (input: ToolInput): boolean => input['allowPrivateNetwork'] === true;

function failureOf(url: string, error: unknown): ToolExecutionResult {
  const excerpt = error instanceof WebFetchFailure ? error.excerpt : undefined;
  const answer = {
    url,
    error: t('be_tools.webFetchError'),
    details: errorMessageOf(error),
    ...(excerpt && { excerpt }),
  };
  return { output: JSON.stringify(answer), isError: true };
}

async function readPage(
  url: string,
  allowPrivateNetworks: boolean,
  { abortSignal: signal, authorizeNetworkTarget }: ToolExecutionContext,
  connection: Connection,
): Promise<string> {
  // A call that was stopped before it began sends no request and asks for no authorisation.
  signal.throwIfAborted();
  // Follows the address through redirects, for answers whose own `url` is empty, as with a
  // Response built by hand.
  let lastHop = url;
  const response = await safeFetch(url, {
    ...connection,
    // A refusal throws before `lastHop` moves, so it names only a target that was let through.
    async authorizeTarget(target) {
      await authorizeNetworkTarget?.(target);
      lastHop = target.href;
    },
    allowPrivateNetworks,
    signal,
    headers: HEADERS,
  });
  const finalUrl = response.url || lastHop;
  const contentType = response.headers.get('content-type');
  const mimeType = mimeTypeOf(contentType);
  // Passes a readable class on and throws for the two that have no text. It is used twice: on the
  // declared type, and on the bytes when the type says nothing.
  const refuseUnreadable = (content: ContentClass) => {
    if (content !== 'pdf' && content !== 'binary') return content;
    throw new WebFetchFailure(
      `The answer is ${content} content (${mimeType || 'no type given'}), which cannot be read.`,
    );
  };
  let content: ContentClass | undefined;
  // A telling header decides before the download, so a picture is refused without reading its
  // body. The empty array stands in for bytes that are not there yet.
  if (!saysNothing(mimeType)) {
    try {
      content = refuseUnreadable(classifyContentType(mimeType, () => new Uint8Array()));
    } catch (error) {
      // Nobody will read this body now, so the transfer is given up. An error from cancelling is
      // dropped, so that the refusal itself is what gets reported.
      await response.body?.cancel().catch(() => undefined);
      throw error;
    }
  }
  const bytes = await readLimitedBody(response, signal);
  // Only for a type that says nothing: the bytes must then show what they are. A body starting
  // with %PDF-1.7 and no type is refused here, after it was read.
  content ??= refuseUnreadable(classifyContentType(mimeType, () => bytes));

  const text = decodeBody(bytes, contentType, content === 'html');
  const { title, markdown } = content === 'html' ? htmlToMarkdown(text, finalUrl) : { markdown: text };
  // The status is checked only after conversion, so that the failure can carry readable text: a
  // 404 with `<h1>Gone</h1>` gives "HTTP 404" and the excerpt "# Gone".
  if (!response.ok) {
    const excerpt = readBoundedTextWindow(markdown, 0, EXCERPT_CHARS).text;
    throw new WebFetchFailure(`HTTP ${response.status}`, visible(excerpt));
  }
  const output = JSON.stringify({
    url,
    ...(finalUrl !== url && { finalUrl }),
    status: response.status,
    contentType: mimeType || 'unknown',
    format: content === 'html' ? 'markdown' : 'text',
    content: visible(title === undefined ? markdown : `Title: ${title}\n\n${markdown}`),
  });
  // Measured on the finished JSON, in bytes: escaping makes a quote or a line break two bytes
  // long, so a body within its own limit can still be too long here.
  if (Buffer.byteLength(output) > TOOL_RESULT_ARTIFACT_MAX_BYTES) {
    throw new Error(`Serialized response exceeds the ${TOOL_RESULT_ARTIFACT_MAX_BYTES}-byte tool result limit.`);
  }
  return output;
}

/** Control, reordering and tag characters: a person who looks at the page sees nothing of them, a model would. */
const UNSEEN = /[[\p{Cc}\u202a-\u202e\u2066-\u2069\u{e0000}-\u{e007f}]--[\t\n]]/gv;

/**
 * Tabs and line feeds stay; a carriage return is a control character and goes, which turns CRLF
 * into LF.
 */
const visible = (text: string): string => text.replace(UNSEEN, '');

/** One site, by scheme, host and port. What lies in the user's own network is asked about each time. */
export function webFetchMemoryScope(input: ToolInput): ApprovalMemoryScope | undefined {
  // Private access, a missing address and one that does not parse all end as null, and so without
  // a memory scope.
  const url = reachesPrivateNetworks(input) || typeof input['url'] !== 'string' ? null : URL.parse(input['url']);
  if (!url?.hostname || (url.protocol !== 'http:' && url.protocol !== 'https:')) return undefined;
  const port = url.port || (url.protocol === 'https:' ? '443' : '80');
  return { kind: 'origin', origin: `${url.protocol}//${url.hostname.toLowerCase()}:${port}` };
}
