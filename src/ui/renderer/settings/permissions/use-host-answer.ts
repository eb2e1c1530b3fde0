import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { invokeErrorMessage } from '../../kit/bridge-errors.ts';
import { type PermissionHost, permissionHost } from './host.ts';

export interface HostAnswer<Value> {
  /** The last good answer, also after a later one failed. */
  value: Value | undefined;
  /** Why the last question failed. */
  problem: string | undefined;
  loading: boolean;
  /** Answers why it failed. */
  reload: () => Promise<string | undefined>;
  /** What a change has answered counts until the next question. */
  adopt: (value: Value) => void;
}

type Ask<Value> = (host: PermissionHost, signal: AbortSignal) => Promise<Value>;

/** Asked when the page opens, and again with every change of the permissions, wherever it is made. */
export function useHostAnswer<Value>(ask: Ask<Value>): HostAnswer<Value> {
  const [answer, setAnswer] = useState<Pick<HostAnswer<Value>, 'value' | 'problem' | 'loading'>>({
    value: undefined,
    problem: undefined,
    loading: true,
  });
  const question = useRef(new AbortController()); // only the answer to the last one counts

  const adopt = (value: Value) => {
    question.current.abort();
    setAnswer({ value, problem: undefined, loading: false });
  };
  const read = async () => {
    question.current.abort();
    const { signal } = (question.current = new AbortController());
    try {
      const value = await ask(permissionHost(), signal);
      if (!signal.aborted) setAnswer({ value, problem: undefined, loading: false });
      return undefined;
    } catch (error) {
      const problem = invokeErrorMessage(error) ?? String(error);
      if (signal.aborted) return undefined;
      setAnswer(({ value }) => ({ value, problem, loading: false }));
      return problem;
    }
  };
  const reload = () => {
    setAnswer((before) => ({ ...before, loading: true }));
    return read();
  };
  const load = useEffectEvent(() => void read());
  useEffect(() => {
    load();
    const { permission } = permissionHost();
    const stops = [permission.onConfigChanged, permission.onModeChanged, permission.onSandboxCapabilityChanged].map(
      (follow) => follow(() => load()),
    );
    return () => {
      question.current.abort();
      for (const stop of stops) stop();
    };
  }, []);
  return { ...answer, reload, adopt };
}
