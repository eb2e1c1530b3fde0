/*
 * Subscribes to completed mail polls and appends one JSON line to a file for each that has a state
 * and a duration. Writes hang on a single promise, so lines land in the order of the events and do
 * not overlap. A failed write goes to the optional log and the next one is still tried. awaitFlush
 * hands out the chain as it stands at the call, so later events are not waited for.
 */
import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { OWNER_ONLY_FOLDER } from '../files/atomic-write.ts';
import { appendJsonlRecords } from '../files/jsonl.ts';
import type { onHostEvent } from '../host-events/host-events.ts';
import type {} from '../host-events/plugin-events.ts';

export interface WatcherTelemetryRecord {
  ts: string;
  plugin: string;
  /** One for each run of the host. */
  sessionId: string;
  state: string;
  ms: number;
  msgCount: number;
  aborted: boolean;
}

export interface WatcherTelemetryNeeds {
  filePath: string;
  subscribe: typeof onHostEvent;
  log?: (message: string, reason: string) => void;
}

/** Writes down how long plugins look for new mail, on this machine alone: when a mailbox is slow, this tells since when. */
export function startWatcherTelemetry({ filePath, subscribe, log }: WatcherTelemetryNeeds) {
  const sessionId = randomUUID();
  let written = Promise.resolve();

  const append = async (record: WatcherTelemetryRecord) => {
    // Caught here and not by the caller: a rejection would stay in the chain and skip each append
    // after it.
    try {
      // Repeated for each record, so a folder that was removed meanwhile is made again; with
      // recursive an existing one is no error.
      await mkdir(dirname(filePath), { recursive: true, mode: OWNER_ONLY_FOLDER });
      await appendJsonlRecords(filePath, [record]);
    } catch (error) {
      log?.('[watcher-telemetry] write failed', errorMessageOf(error));
    }
  };

  const stop = subscribe('email.watcher.poll.completed', ({ pluginId, state, ms, msgCount, aborted }) => {
    if (typeof state !== 'string' || typeof ms !== 'number') return;
    const record: WatcherTelemetryRecord = {
      ts: new Date().toISOString(),
      plugin: typeof pluginId === 'string' ? pluginId : '?',
      sessionId,
      state,
      ms,
      msgCount: typeof msgCount === 'number' ? msgCount : 0,
      aborted: Boolean(aborted),
    };
    // The record is complete before it is queued, so ts tells when the event came and not when the
    // line was written.
    written = written.then(() => append(record));
  });
  return { stop, awaitFlush: () => written };
}
