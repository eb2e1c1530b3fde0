/*
 * Answers `tool_search` calls by ranking the catalogue against the words of the query and
 * promoting the best matches. Promoted names go straight into the caller's `activeToolNames`,
 * while the counters and the list of names come back in the result for the caller to store. The
 * schemas themselves are not touched here: the caller has to rebuild them before the model sees
 * the new tools.
 */
import { t } from '../../../i18n/runtime.ts';
import { createLogger } from '../../logging/logger.ts';
import type { ToolCatalogEntry, ToolUse, ToolUseResult } from '../contracts.ts';

const log = createLogger('conversation');

export const TOOL_SEARCHES_PER_TURN = 10;
const TOOL_SEARCHES_PER_SESSION = 100;
/** Two syllables are a whole word in some languages. */
const MIN_SEARCH_TOKEN_LENGTH = 2;
/**
 * Upper bound on what one search can bring in, so that a broad word does not empty the catalogue
 * into the request.
 */
const MATCHES_PROMOTED = 8;

type NamedTool = Pick<ToolCatalogEntry, 'name' | 'description'>;

export interface ToolSearchState {
  turnCount: number;
  sessionCount: number;
  activeToolNames: Set<string>;
  loadedTools: readonly NamedTool[];
  catalog: readonly NamedTool[];
}

export interface ToolSearch {
  results: ToolUseResult[];
  remaining: ToolUse[];
  promotedToolNames: string[];
  turnCount: number;
  sessionCount: number;
}

/** The model looks for a tool that waits in the catalogue; what fits comes into its sight. */
export function searchToolCatalog(toolUses: readonly ToolUse[], state: ToolSearchState): ToolSearch {
  const search: ToolSearch = {
    results: [],
    remaining: [],
    promotedToolNames: [],
    turnCount: state.turnCount,
    sessionCount: state.sessionCount,
  };
  for (const toolUse of toolUses) {
    if (toolUse.name !== 'tool_search') {
      search.remaining.push(toolUse);
      continue;
    }
    // All calls of a batch share `search` and `state`, so a later one sees the counts and
    // promotions of those before it.
    const { content, isError } = answerQuery(toolUse.input.query, state, search);
    search.results.push({ tool_use_id: toolUse.id, content, is_error: isError, durationMs: 0 });
  }
  return search;
}

/**
 * Checks the query first, then the limits, then the tools. Only the path that promotes something
 * raises the counters; a search without a match is free.
 */
function answerQuery(
  value: unknown,
  state: ToolSearchState,
  search: ToolSearch,
): { content: string; isError: boolean } {
  const refuse = (name: string, values?: Record<string, string>) => ({
    content: t(`be_toolSearch.${name}`, values),
    isError: true,
  });
  // Anything but a string is treated like an empty query.
  const query = typeof value === 'string' ? value.trim() : '';
  if (query === '') return refuse('queryRequired');
  const tokens = searchTokens(query);
  if (tokens.length === 0) return refuse('queryTokenTooShort', { minLen: String(MIN_SEARCH_TOKEN_LENGTH) });
  if (search.turnCount >= TOOL_SEARCHES_PER_TURN) {
    return refuse('turnLimitExceeded', { max: String(TOOL_SEARCHES_PER_TURN), query });
  }
  if (search.sessionCount >= TOOL_SEARCHES_PER_SESSION) {
    const max = String(TOOL_SEARCHES_PER_SESSION);
    log.warn("tool_search session cap reached (%s). Rejecting query '%s'.", max, query);
    return refuse('sessionLimitExceeded', { max, query });
  }

  // A full name that is loaded already gets a plain answer, before the ranking could promote
  // similar tools from the catalogue.
  const loaded = state.loadedTools.find(({ name }) => name.toLowerCase() === query.toLowerCase());
  if (loaded) return { content: t('be_toolSearch.alreadyLoaded', { name: loaded.name }), isError: false };
  const found = rank(state.catalog, query, tokens).filter(({ name }) => !state.activeToolNames.has(name));
  // Nothing new was found, so the loaded tools are ranked too: the model learns that it has a
  // fitting tool, and this is no error. Only if that fails as well does it get the names in the
  // catalogue.
  if (found.length === 0) {
    const names = rank(state.loadedTools, query, tokens).map(({ name }) => name);
    if (names.length > 0) {
      return { content: t('be_toolSearch.alreadyLoadedMultiple', { names: names.join(', ') }), isError: false };
    }
    const catalog = state.catalog.map(({ name }) => name).join(', ') || t('be_toolSearch.catalogEmpty');
    return refuse('noMatchFound', { query, catalog });
  }

  const names = found.map(({ name }) => name);
  // Later searches leave these names out through the filter above.
  for (const name of names) state.activeToolNames.add(name);
  search.promotedToolNames.push(...names);
  search.turnCount += 1;
  search.sessionCount += 1;
  const values = { count: String(names.length), names: names.join(', ') };
  return { content: t('be_toolSearch.toolsPromoted', values), isError: false };
}

/**
 * Splits at everything that is not a letter or digit in any script, underscores included:
 * "send_mail" gives "send" and "mail", while "a -" gives nothing.
 */
function searchTokens(query: string): string[] {
  return query
    .toLowerCase()
    .split(/[^\p{L}\p{N}]+/u)
    .filter((token) => token.length >= MIN_SEARCH_TOKEN_LENGTH);
}

/** A word in the name says more than one in the description; the whole name says all. */
function rank<T extends NamedTool>(tools: readonly T[], query: string, tokens: readonly string[]): T[] {
  const scored = tools.map((tool) => {
    const name = tool.name.toLowerCase();
    const description = tool.description.toLowerCase();
    // Words match as parts of words, so "send" also finds "Sends". An exact name starts at 100,
    // which puts it ahead of ordinary partial matches.
    const score = tokens.reduce(
      (sum, token) => sum + (name.includes(token) ? 3 : 0) + (description.includes(token) ? 1 : 0),
      name === query.toLowerCase() ? 100 : 0,
    );
    return { tool, score };
  });
  // Tools without any match are dropped. The sort is stable, so equal scores keep the order of the
  // list passed in.
  return scored
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score)
    .slice(0, MATCHES_PROMOTED)
    .map(({ tool }) => tool);
}
