/*
 * Runs an action of a settings page and turns its end into a notice that the page can draw. `run`
 * clears the old notice, awaits the work, and keeps either the notice that the work answered or an
 * error made from what it threw. Work that answers `undefined` ends without a notice. `NoticeLine`
 * draws whichever came out, and nothing when there is none.
 */
import { useRef, useState } from 'react';
import type { IpcFailure } from '../../../../contract/ipc-result.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import { invokeErrorMessage } from '../../kit/bridge-errors.ts';
import { Icon } from '../../kit/icon.tsx';
import { ErrorLine } from '../blocks/error-line.tsx';

export interface Notice {
  kind: 'error' | 'warning';
  text: string;
}

export const errorNotice = (text: string): Notice => ({ kind: 'error', text });
export const warningNotice = (text: string): Notice => ({ kind: 'warning', text });

/** A refusal names its reason, else only what did not work. */
export const refusalNotice = ({ error, message }: Partial<IpcFailure>, label: string, fallback: string): Notice =>
  errorNotice(error || message ? formatIpcError(error, message, { fallbackContext: label }) : fallback);

export const textOfError = (error: unknown): string => invokeErrorMessage(error) ?? String(error);

/**
 * One action at a time, and how it ended. The work starts in the click itself, where the bridge can still see that it was
 * the user.
 */
export function useAction() {
  // A ref and not only `busy`, because state changes with the next render: a second click before
  // that would still see the old `busy`, while the ref already makes `run` return.
  const running = useRef(false);
  const [busy, setBusy] = useState(false);
  const [notice, setNotice] = useState<Notice>();
  const run = async (work: () => Promise<Notice | undefined>, failed: (message: string) => string): Promise<void> => {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    setNotice(undefined);
    try {
      setNotice(await work());
    } catch (error) {
      setNotice(errorNotice(failed(textOfError(error))));
    } finally {
      running.current = false;
      setBusy(false);
    }
  };
  return { busy, notice, run };
}

export function NoticeLine({ notice }: { notice: Notice | undefined }) {
  if (!notice) return null;
  if (notice.kind === 'error') return <ErrorLine>{notice.text}</ErrorLine>;
  return (
    <p role="status" className="flex items-start gap-2 text-pretty">
      <span className="flex h-[1lh] shrink-0 items-center">
        <Icon name="warning" className="text-warning" />
      </span>
      {notice.text}
    </p>
  );
}
