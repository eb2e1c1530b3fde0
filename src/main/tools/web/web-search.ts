/*
 * Searches the web through one of several services and gives their answers one common form. The
 * tool reads the chosen service and its key from the settings; without a key, or for an unknown
 * id, it falls back to the keyless result page. A provider supplies `request`, which builds
 * headers and body, and `read`, which turns the answer text into results, while `execute` does the
 * sending, limits and errors for all of them. Any failure inside it becomes an error result with
 * the details.
 */
import { t } from '../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import type { ToolRecord } from '../../tool-execution/contracts.ts';
import { createDynamicTool } from '../../tool-execution/registry/tool-record.ts';
import type { FetchFunction } from '../../permissions/network/safe-fetch.ts';
import { decodeHtmlEntities } from './html-entities.ts';
import { readLimitedBody } from './read-limited-body.ts';

/**
 * A field that a keyed service leaves out, or gives as something other than a string, is an empty
 * string here.
 */
export interface SearchResult {
  title: string;
  snippet: string;
  url: string;
}

/** A keyed service answered in a form that it does not announce. */
export class WebSearchResponseError extends Error {
  override name = 'WebSearchResponseError';
}

/**
 * `count` is already a whole number from 1 to 10 when a provider sees it, and `key` is empty when
 * none is stored.
 */
interface Search {
  readonly query: string;
  readonly count: number;
  readonly key: string;
}

/**
 * `read` may throw; the tool reports that like a failed request.
 */
interface SearchProvider {
  readonly label: string;
  readonly url: string;
  readonly request: (search: Search) => { headers: Record<string, string>; body: string };
  readonly read: (text: string, search: Search) => SearchResult[];
}

const JSON_BODY = { 'Content-Type': 'application/json' };

/**
 * The names here are the ids in the settings and also the last part of the secret's name, so a
 * renamed entry would no longer find its stored key.
 */
const KEYED: Readonly<Record<string, SearchProvider>> = {
  tavily: {
    label: 'Tavily',
    url: 'https://api.tavily.com/search',
    // This service takes the key in the body, the next one in a header.
    request: ({ query, count, key }) => ({
      headers: JSON_BODY,
      body: JSON.stringify({ api_key: key, query, search_depth: 'basic', max_results: count }),
    }),
    // Text that is no JSON throws here, before the form of the answer is looked at.
    read: (text) => readProviderResults(JSON.parse(text), 'Tavily', 'results', 'content', 'url'),
  },
  serper: {
    label: 'Serper',
    url: 'https://google.serper.dev/search',
    request: ({ query, count, key }) => ({
      headers: { 'X-API-KEY': key, ...JSON_BODY },
      body: JSON.stringify({ q: query, num: count }),
    }),
    read: (text) => readProviderResults(JSON.parse(text), 'Serper', 'organic', 'snippet', 'link'),
  },
};

/**
 * The request carries no count; the page comes as it is and `read` cuts it to length.
 */
const KEYLESS: SearchProvider = {
  label: 'DuckDuckGo',
  url: 'https://html.duckduckgo.com/html/',
  // The form encoding turns "a b" into q=a+b, which the content type has to match.
  request: ({ query }) => ({
    headers: {
      'User-Agent': 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36',
      'Content-Type': 'application/x-www-form-urlencoded',
    },
    body: new URLSearchParams({ q: query }).toString(),
  }),
  read: (text, { count }) => readResultPage(text, count),
};

const COUNT = { default: 5, max: 10 };

export function createWebSearchTool(
  settings: Pick<SettingsService, 'get' | 'getSecret'>,
  networkFetch: FetchFunction,
): ToolRecord {
  return createDynamicTool({
    name: 'web_search',
    description: t('be_tools.webSearchDescription'),
    source: 'builtin',
    category: 'read',
    arbitraryEgress: true,
    isReadOnly: () => true,
    jsonSchema: {
      type: 'object',
      required: ['query'],
      properties: {
        query: { type: 'string', description: t('be_tools.webSearchQueryDescription') },
        count: { type: 'integer', description: t('be_tools.webSearchCountDescription') },
      },
    },
    async execute(input, { abortSignal: signal }) {
      // A query that is no string becomes an empty one, which is still sent.
      const query = typeof input['query'] === 'string' ? input['query'] : '';
      try {
        const { provider: id } = settings.get('webSearch');
        const key = (await settings.getSecret(`web.apiKey.${id}`)) ?? '';
        // `hasOwn` keeps an id such as "constructor" from finding a member that every object
        // inherits. Whichever condition fails, the keyless page is left.
        const provider = (key && Object.hasOwn(KEYED, id) && KEYED[id]) || KEYLESS;
        const search = { query, count: countOf(input['count']), key };
        const response = await networkFetch(provider.url, {
          method: 'POST',
          ...provider.request(search),
          signal,
          // The key would travel on to whatever address the answer names.
          ...(provider !== KEYLESS && { redirect: 'error' }),
        });
        // Other success codes fail, too. The body is given up unread, and an error while doing so
        // must not hide the status.
        if (response.status !== 200) {
          await response.body?.cancel().catch(() => undefined);
          throw new Error(`HTTP ${response.status}`);
        }
        const text = new TextDecoder().decode(await readLimitedBody(response, signal));
        // Still inside the try, so a changed answer form reaches the model as an error and not as
        // an empty list.
        const results = provider.read(text, search);
        return { output: JSON.stringify({ query, provider: provider.label, results }), isError: false };
      } catch (error) {
        const answer = { query, error: t('be_tools.webSearchError'), details: errorMessageOf(error) };
        return { output: JSON.stringify(answer), isError: true };
      }
    },
  });
}

/**
 * Rounds down, then clamps: 3.7 gives 3, 0 gives 1, 25 gives 10. NaN, infinity and strings such as
 * "7" give the default of 5.
 */
const countOf = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value)
    ? Math.min(Math.max(Math.floor(value), 1), COUNT.max)
    : COUNT.default;

/**
 * The keys say where this service keeps its list, snippet and address; `title` has the same name
 * in both. A wrong outer form throws, with separate messages for a missing list and for one that
 * is no array.
 */
export function readProviderResults(
  answer: unknown,
  label: string,
  listKey: string,
  snippetKey: string,
  urlKey: string,
): SearchResult[] {
  if (!isRecord(answer)) throw new WebSearchResponseError(`${label} response was not a JSON object`);
  const list = answer[listKey];
  if (list === undefined) throw new WebSearchResponseError(`${label} response missing \`${listKey}\``);
  if (!Array.isArray(list)) throw new WebSearchResponseError(`${label} \`${listKey}\` was not an array`);
  return list.map((entry: unknown) => {
    // An entry that is no object gives three empty strings, so the results keep the length and
    // order of the list.
    const textOf = (key: string) => (isRecord(entry) && typeof entry[key] === 'string' ? entry[key] : '');
    return { title: textOf('title'), snippet: textOf(snippetKey), url: textOf(urlKey) };
  });
}

/** The page is made for people, so its form may change without notice. */
function readResultPage(html: string, count: number): SearchResult[] {
  // The space after `result` keeps `result__a` and `result__snippet` from splitting a block. The
  // first piece is what stands before any result. The cut comes before the filter below, so
  // skipped blocks make the list shorter than `count`.
  const pieces = html.split(/class="result\s/).slice(1, count + 1);
  return pieces.flatMap((piece) => {
    const link = /class="result__a"[^>]*?href="([^"]*)"[^>]*>(.*?)<\/a>/s.exec(piece);
    const title = plainText(link?.[2]);
    if (!link || title === '') return [];
    // The page may link through an address of its own that carries the target:
    // /l/?uddg=https%3A%2F%2Fa.test%2Fb&amp;rut=x gives https%3A%2F%2Fa.test%2Fb, which is then
    // decoded. A link without it is the target itself and needs only its entities decoded.
    const target = /uddg=([^&]+)/.exec(link[1]!)?.[1];
    return {
      title,
      snippet: plainText(/class="result__snippet"[^>]*>(.*?)<\/(?:a|div|span)>/s.exec(piece)?.[1]),
      url: target === undefined ? decodeHtmlEntities(link[1]!) : decodeURIComponent(target),
    };
  });
}

/**
 * Tags go before entities are decoded; the other way round, an escaped `&lt;b&gt;` in a title
 * would be taken for a tag and vanish. A pattern that found nothing gives an empty string.
 */
const plainText = (html = ''): string => decodeHtmlEntities(html.replace(/<[^<>]*>/g, '')).trim();
