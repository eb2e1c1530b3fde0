/** "$" and backquotes outside single quotes: each can become a tree of its own. */
export const MAX_EXPANSIONS = 2_000;

export const TOKEN_LIMIT_REASON = 'Shell analysis total token limit exceeded';
export const EXPANSION_LIMIT_REASON = 'Shell analysis expansion limit exceeded';
