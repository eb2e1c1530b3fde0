/*
 * Writes sandbox audit entries as JSON lines into one file per day and reads the refused
 * connections back. Writers go through emitSandboxAudit, which remembers each unfinished append so
 * that flushSandboxAudit can wait for them all. The reader picks the files by date, drops lines
 * that are not whole egress denials, and returns the rest sorted and limited.
 */
import { appendFile, mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { EgressSource } from '../../../contract/types/permissions.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { OWNER_ONLY_FILE, OWNER_ONLY_FOLDER } from '../../files/atomic-write.ts';
import { qorHome } from '../../home/qor-home.ts';
import type { SandboxCapability } from '../contracts.ts';
import type { EgressDeny } from './deny-lines.ts';

// What the sandbox refused or decided about the network, one line for each, in a file for each day.

export interface SandboxAuditEntry {
  /**
   * An ISO string; the reader parses it to filter and sort.
   */
  readonly timestamp: string;
  readonly entryKind?: string;
  readonly [field: string]: unknown;
}

export interface SandboxEgressDenyEntry extends SandboxAuditEntry {
  readonly entryKind: 'egress-deny';
  readonly invocation: EgressSource;
  readonly deny: EgressDeny;
}

const DAY_MS = 24 * 60 * 60 * 1000;
/**
 * Shared by the whole module. It holds promises that never reject, so waiting for them can't fail.
 */
const pending = new Set<Promise<void>>();

/**
 * The day is that of UTC: an entry made at 23:30 local time, two hours behind UTC, goes into the
 * next day's file.
 */
export const sinkPath = (date: Date): string =>
  join(qorHome(), 'audit', `${date.toISOString().slice(0, 10)}.sandbox.jsonl`);

export const sandboxAuditSinkPath = (): string => sinkPath(new Date());

/**
 * JSON.stringify escapes line breaks inside values, so an entry stays on one line. The modes apply
 * only when the folder or file is created; existing ones keep theirs.
 */
export async function appendSandboxAudit(path: string, entry: SandboxAuditEntry): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: OWNER_ONLY_FOLDER });
  await appendFile(path, `${JSON.stringify(entry)}\n`, { mode: OWNER_ONLY_FILE });
}

/** The caller hears of a failure; who waits for the end of all does not. */
export function emitSandboxAudit(entry: SandboxAuditEntry): Promise<void> {
  const append = appendSandboxAudit(sandboxAuditSinkPath(), entry);
  // The callbacks run only after this function has returned, so `settled` is assigned and in the
  // set before it is deleted. Handling the rejection here also means that a caller who ignores the
  // returned promise causes no unhandled rejection.
  const settled: Promise<void> = append.then(
    () => void pending.delete(settled),
    () => void pending.delete(settled),
  );
  pending.add(settled);
  return append;
}

export async function flushSandboxAudit(): Promise<void> {
  // Appends may be added during the wait, hence the loop until the set is empty.
  while (pending.size > 0) await Promise.all(pending);
}

export function buildSandboxEgressDenyAuditEntry({
  timestamp,
  sandbox,
  invocation,
  deny,
}: {
  readonly timestamp: Date;
  readonly sandbox: SandboxCapability;
  readonly invocation: EgressSource;
  readonly deny: EgressDeny;
}): SandboxEgressDenyEntry {
  const { kind, confidence } = sandbox;
  // With port 443 the target is the host followed by `:443`; with a null port it is the host
  // alone.
  const target = deny.port === null ? deny.host : `${deny.host}:${deny.port}`;
  return {
    timestamp: timestamp.toISOString(),
    entryKind: 'egress-deny',
    sandbox: { kind, confidence, events: [{ type: 'egress_attempted', blocked: true, target }] },
    invocation,
    deny,
  };
}

/** A row about a tool call as a whole. */
export const buildSandboxAuditEntry = ({
  tool,
  sandbox,
  reviewer,
}: Readonly<Record<'tool' | 'sandbox' | 'reviewer', unknown>>): SandboxAuditEntry => ({
  timestamp: new Date().toISOString(),
  tool,
  sandbox,
  reviewer,
});

/** Newest first. At most two days are read, whatever the window. */
export async function readRecentSandboxEgressDenials({
  now = new Date(),
  windowMs = DAY_MS,
  limit = 200,
}: { readonly now?: Date; readonly windowMs?: number; readonly limit?: number } = {}): Promise<
  SandboxEgressDenyEntry[]
> {
  const since = new Date(now.getTime() - windowMs);
  // Takes the files of the window's two ends. When both fall on one day the Set leaves a single
  // path, so no entry is counted twice.
  const days = await Promise.all([...new Set([sinkPath(since), sinkPath(now)])].map(readDay));
  const timeOf = ({ timestamp }: SandboxAuditEntry) => Date.parse(timestamp);
  // Both ends of the window are included. A timestamp that can't be parsed gives NaN, fails both
  // comparisons and drops out. The limit is applied after sorting, so it cuts off the oldest.
  return days
    .flat()
    .filter((entry) => timeOf(entry) >= since.getTime() && timeOf(entry) <= now.getTime())
    .toSorted((a, b) => timeOf(b) - timeOf(a))
    .slice(0, limit);
}

async function readDay(path: string): Promise<SandboxEgressDenyEntry[]> {
  let text: string;
  try {
    text = await readFile(path, 'utf8');
  } catch (error) {
    // A day without entries has no file and counts as empty. Any other error rejects the whole
    // read.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
  return text.split('\n').flatMap((line) => {
    // Spares parsing the other rows and the empty piece after the last line break. It relies on
    // JSON.stringify putting no space after the colon.
    if (!line.includes('"entryKind":"egress-deny"')) return [];
    try {
      const entry: unknown = JSON.parse(line);
      return isEgressDenyEntry(entry) ? [entry] : [];
    } catch {
      return []; // half a line, of a host that was killed
    }
  });
}

/**
 * Needed after the text search too, because a nested object could contain the same text. The
 * top-level kind decides.
 */
const isEgressDenyEntry = (value: unknown): value is SandboxEgressDenyEntry =>
  isRecord(value) &&
  value['entryKind'] === 'egress-deny' &&
  typeof value['timestamp'] === 'string' &&
  isRecord(value['invocation']) &&
  isRecord(value['deny']) &&
  typeof value['deny']['host'] === 'string';
