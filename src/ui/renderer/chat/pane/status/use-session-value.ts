import { useEffect, useState } from 'react';

export interface SessionValueSource<Value> {
  fetch: (sessionId: string) => Promise<unknown>;
  onChanged: (handler: (change: { sessionId: string; value: unknown }) => void) => () => void;
  /** Nothing for what is not well formed. */
  parse: (value: unknown) => Value | undefined;
}

/** What belongs to a conversation and is announced when it changes: an announcement is newer than any answer. */
export function useSessionValue<Value>(sessionId: string, source: SessionValueSource<Value>): Value | undefined {
  const [shown, setShown] = useState<{ sessionId: string; value: Value }>();
  useEffect(() => {
    if (sessionId.trim() === '') return undefined;
    let wanted = true;
    const show = (answer: unknown) => {
      const value = source.parse(answer);
      if (value !== undefined) setShown({ sessionId, value });
      return value !== undefined;
    };
    const stop = source.onChanged((change) => {
      if (change.sessionId === sessionId && show(change.value)) wanted = false;
    });
    source.fetch(sessionId).then(
      (answer) => wanted && show(answer),
      () => {}, // what comes next is announced
    );
    return () => {
      wanted = false;
      stop();
    };
  }, [sessionId, source]);
  return shown?.sessionId === sessionId ? shown.value : undefined;
}
