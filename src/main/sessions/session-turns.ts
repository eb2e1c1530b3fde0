import { KeyedQueue } from '../../shared/keyed-queue.ts';

// A home has one host, so whoever changes a session's files waits here for the others, in this process, whichever store
// they use. A lock that lies in the file system would outlive a crash and hold up the first turn after it.
// Whoever needs several takes them in this order: metadata, transcript, snapshot.

export const metadataTurns = new KeyedQueue();
export const transcriptTurns = new KeyedQueue();
export const snapshotTurns = new KeyedQueue();
