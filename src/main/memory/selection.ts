/*
 * Picks the saved notes that go along with a turn and joins them into one text within a token
 * budget. rankMemories scores notes against the words of the query and sorts them; selectMemories
 * walks down that order, shortens long notes and stops when the count or the budget is used up.
 * Neither of them asks isPromptVisible, so that filter is up to the caller.
 */
import { noteBody } from '../../shared/memory-note.ts';
import { estimateTokens } from '../../shared/models/token-estimate.ts';
import { readBoundedTextWindow } from '../../shared/text-window.ts';
import type { MemoryEntry } from './contracts.ts';
import { searchableText, searchTerms } from './search-terms.ts';

// Which notes a turn is given: those that speak of what the user speaks of, as many as there is room for.

export interface RankedMemory {
  entry: MemoryEntry;
  score: number;
}

export interface MemorySelection {
  entries: MemoryEntry[];
  context: string;
  usedTokens: number;
}

export interface SelectionLimits {
  tokenBudget?: number;
  maxEntries?: number;
}

export const MEMORY_SEPARATOR = '\n\n---\n\n';
const DEFAULTS = { tokenBudget: 1_500, maxEntries: 8 };
const NOTE_TOKENS = 500;
const SHORTEST_NOTE_TOKENS = 16;
const SCORES = { titleTerm: 18, contentTerm: 5, titlePhrase: 12, contentPhrase: 4, pinned: 8 };

/** Overviews come with every prompt already, and what has expired no longer holds. */
export const isPromptVisible = ({ state = 'active', derivation, expiresAt }: MemoryEntry): boolean =>
  state === 'active' && !derivation && !(expiresAt !== undefined && Date.parse(expiresAt) <= Date.now());

export function rankMemories(
  entries: readonly MemoryEntry[],
  query: string,
  { includeUnmatchedPinned = false }: { includeUnmatchedPinned?: boolean } = {},
): RankedMemory[] {
  const terms = searchTerms(query);
  const phrase = searchableText(query).trim();
  // The bonus for pinned notes is added after the filter, so a pin alone does not pass for a
  // match. A query without letters or digits has no terms, which leaves only pinned notes, and
  // those only if the caller asks for them.
  return entries
    .map((entry) => ({ entry, score: terms.length > 0 ? matchScore(entry, terms, phrase) : 0 }))
    .filter(({ entry, score }) => score > 0 || (entry.pinned && includeUnmatchedPinned))
    .map(({ entry, score }) => ({ entry, score: entry.pinned ? score + SCORES.pinned : score }))
    .toSorted(byRank);
}

/**
 * For the query "dark theme", a note titled "Dark theme" with the content "Use the dark theme"
 * gets 2×18 + 2×5 + 12 + 4 = 62, and 70 if it is pinned.
 */
function matchScore({ title, content }: MemoryEntry, terms: readonly string[], phrase: string): number {
  const [label, text] = [searchableText(title), searchableText(content)];
  // Counts how many terms occur, not how often. A term also matches inside a longer word, as "art"
  // does in "start".
  const count = (where: string) => terms.filter((term) => where.includes(term)).length;
  const isPhrase = phrase.length >= 2;
  return (
    count(label) * SCORES.titleTerm +
    count(text) * SCORES.contentTerm +
    (isPhrase && label.includes(phrase) ? SCORES.titlePhrase : 0) +
    (isPhrase && text.includes(phrase) ? SCORES.contentPhrase : 0)
  );
}

/**
 * Ties go to the pinned note, then to the one updated later, then by file name, so the order does
 * not depend on how the notes were listed.
 */
function byRank(a: RankedMemory, b: RankedMemory): number {
  const [left, right] = [a.entry, b.entry];
  return (
    b.score - a.score ||
    Number(right.pinned ?? false) - Number(left.pinned ?? false) ||
    (right.updatedAt > left.updatedAt ? 1 : right.updatedAt < left.updatedAt ? -1 : 0) ||
    left.filename.localeCompare(right.filename)
  );
}

export function selectMemories(ranked: readonly RankedMemory[], limits: SelectionLimits = {}): MemorySelection {
  const budget = clamp(limits.tokenBudget ?? DEFAULTS.tokenBudget, 8_000);
  const maxEntries = clamp(limits.maxEntries ?? DEFAULTS.maxEntries, 24);
  const entries: MemoryEntry[] = [];
  const texts: string[] = [];
  for (const { entry } of ranked) {
    if (entries.length >= maxEntries) break;
    // Measured again on the joined text, with the separator that the next note would add.
    const used = texts.length > 0 ? estimateTokens(texts.join(MEMORY_SEPARATOR)) + estimateTokens(MEMORY_SEPARATOR) : 1;
    const remaining = budget - used;
    if (remaining < SHORTEST_NOTE_TOKENS) break;
    const text = noteForPrompt(entry, Math.min(NOTE_TOKENS, remaining));
    // The heading is not cut, so a long title can still go over the room left. Such a note is
    // passed over, and a shorter one further down may fit.
    if (text.trim() === '' || estimateTokens(text) > remaining) continue;
    entries.push(entry);
    texts.push(text);
  }
  const context = texts.join(MEMORY_SEPARATOR);
  return { entries, context, usedTokens: context === '' ? 0 : estimateTokens(context) };
}

export function noteForPrompt({ title, content }: MemoryEntry, maxTokens: number): string {
  const heading = `### ${title}\n`;
  const body = noteBody(content).trim();
  if (estimateTokens(heading + body) <= maxTokens) return heading + body;
  return heading + cutToTokens(body, maxTokens - estimateTokens(heading));
}

/** Korean takes more tokens than its length says, which shows only once the text is cut. */
export function cutToTokens(text: string, maxTokens: number): string {
  // Reckons four characters to a token and holds one token back: a limit of 101 gives 400
  // characters. If the estimate is still too high, the second cut takes 307.
  const units = Math.max(0, maxTokens - 1) * 4;
  const cut = readBoundedTextWindow(text, 0, units).text;
  return estimateTokens(cut) <= maxTokens ? cut : readBoundedTextWindow(text, 0, Math.floor(units / 1.3)).text;
}

/**
 * Zero, negative numbers and NaN all become 1, and fractions are rounded down.
 */
const clamp = (value: number, max: number) => Math.min(max, Math.max(1, Math.floor(value) || 1));
