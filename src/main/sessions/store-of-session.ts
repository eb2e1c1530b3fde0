import type { SessionStore } from './session-store.ts';

type Stored = Pick<SessionStore, 'hasSessionTranscript' | 'hasSessionMetadataFile'>;

/** The id of a session does not tell in which store it lies. One that was never saved is in none. */
export const storeOfSession = <S extends Stored>(stores: readonly S[], sessionId: string): S | undefined =>
  stores.find((store) => store.hasSessionTranscript(sessionId) || store.hasSessionMetadataFile(sessionId));
