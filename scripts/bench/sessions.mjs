// Finding and opening conversations in a home that has been in use for years, against the least that has to be done for
// it: reading the same bytes and parsing them.
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { DatabaseSync } from 'node:sqlite';

const SESSIONS = 10_000;
const LONG_SESSION_ROWS = 5_000;
const PAGE = 50;
/**
 * Has to be a multiple of 3, because median uses ROUNDS / 3 both as the number of rounds to drop
 * and as an index.
 */
const ROUNDS = 15;
/**
 * In seconds, as utimesSync takes them; message multiplies by 1,000 for createdAt.
 */
const FIRST_TIME = 1_700_000_000;

/**
 * 36 words, and a message takes 60 in a row around this list, so each message holds both search
 * phrases. The words of a phrase have to stay neighbours here.
 */
const WORDS = (
  'move the customer tables to new servers without losing rows while every test keeps passing and explain what changed ' +
  '고객 데이터베이스를 새 서버로 옮기는 동안 행을 잃지 않고 모든 시험이 통과하도록 계획을 세우고 무엇이 바뀌었는지 설명합니다'
).split(' ');

export const rows = [
  { name: 'sessions: first page of 10,000', run: () => withSessions(listFirstPage) },
  { name: 'sessions: search in English', run: () => withSessions((home) => search(home, 'customer tables')) },
  { name: 'sessions: search in Korean', run: () => withSessions((home) => search(home, '데이터베이스를 새')) },
  { name: 'sessions: open one of 5,000 entries', run: () => withSessions(openLongSession) },
];

async function listFirstPage({ store }) {
  const { sessions } = store.folders;
  // The least work for a page: order the files by time of change, then parse the 50 newest.
  const baseline = await median(() => {
    const files = readdirSync(sessions).filter((name) => name.endsWith('.jsonl'));
    const newest = files.map((name) => ({ name, time: statSync(join(sessions, name)).mtimeMs }));
    newest.sort((a, b) => b.time - a.time);
    for (const { name } of newest.slice(0, PAGE)) parseLines(join(sessions, name));
  });
  return { baseline, measured: await median(() => store.listSessionsPage({ limit: PAGE })) };
}

async function search({ store }, text) {
  const baseline = await median(() => {
    const database = new DatabaseSync(join(store.folders.search, 'index.db'), { readOnly: true });
    const hits = database.prepare('SELECT * FROM sessions_fts WHERE sessions_fts MATCH ? ORDER BY rowid DESC LIMIT ?');
    // The quotes make the text one phrase, not separate words. An index with too few hits would
    // make the baseline look fast, so it stops the run.
    if (hits.all(`"${text}"`, PAGE).length !== PAGE) throw new Error(`too few hits for ${text}`);
    database.close();
  });
  return { baseline, measured: await median(() => store.searchSessions(text)) };
}

async function openLongSession({ store }) {
  // Imported ahead of the timed work, so that loading the module does not count.
  const { projectTranscriptMessage } = await import('../../src/main/sessions/transcript-display.ts');
  const baseline = await median(() => parseLines(store.folders.transcript('long')));
  return { baseline, measured: await median(() => store.loadSession('long').map(projectTranscriptMessage)) };
}

/**
 * Without trimEnd the newline after the last row would leave an empty string, on which JSON.parse
 * throws.
 */
const parseLines = (path) =>
  readFileSync(path, 'utf8')
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));

let prepared;

/** The home is filled once for all rows of a run. */
async function withSessions(measure) {
  // Keeps the promise, not its result, so a second call made while the home is still being filled
  // waits for the same one.
  prepared ??= fillHome();
  return measure(await prepared);
}

async function fillHome() {
  const { SessionStore } = await import('../../src/main/sessions/session-store.ts');
  const { SessionSearchRows } = await import('../../src/main/sessions/search-index-rows.ts');
  const home = mkdtempSync(join(tmpdir(), 'qor-bench-'));
  // An exit handler cannot wait for anything asynchronous, hence rmSync.
  process.once('exit', () => rmSync(home, { recursive: true, force: true }));
  const store = new SessionStore({ home, createSearch: (owner) => new SessionSearchRows(owner) });
  for (let index = 0; index < SESSIONS; index += 1) write(store, `session-${index}`, 4, FIRST_TIME + index);
  // One second older than session-0, so the long conversation sorts last and stays off the first
  // page of the baseline.
  write(store, 'long', LONG_SESSION_ROWS, FIRST_TIME - 1);
  // The transcripts were written past the store, so the index is brought up to date here, before a
  // search reads it.
  await store.verifyOrRebuildSearchIndex();
  return { store };
}

function write(store, id, count, time) {
  const messages = Array.from({ length: count }, (_, row) => message(row, time));
  writeFileSync(store.folders.transcript(id), messages.map((row) => `${JSON.stringify(row)}\n`).join(''));
  writeFileSync(store.folders.metadata(id), JSON.stringify({ sessionKind: 'main' }));
  // Comes after the write, which would set the time of change to now.
  utimesSync(store.folders.transcript(id), time, time);
}

/**
 * Rows repeat in fours: user, assistant with a tool call, its result, assistant without one. Row 5
 * calls t-5 and row 6 answers t-5.
 */
function message(row, time) {
  const content = Array.from({ length: 60 }, (_, index) => WORDS[(index + row + time) % WORDS.length]).join(' ');
  const meta = { messageId: `m-${time}-${row}`, createdAt: time * 1_000 + row };
  if (row % 4 === 0) return { role: 'user', content, meta };
  if (row % 4 === 2) return { role: 'tool_result', toolUseId: `t-${row - 1}`, toolName: 'bash', content, meta };
  const toolCalls = row % 4 === 1 ? [{ id: `t-${row}`, name: 'bash', input: { command: 'ls' } }] : undefined;
  return { role: 'assistant', content, toolCalls, meta };
}

async function median(work) {
  const times = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  // Drops the first 5 of 15 rounds as warm-up, sorts the other 10 and takes the one at index 5.
  return times.slice(ROUNDS / 3).toSorted((a, b) => a - b)[ROUNDS / 3];
}
