import { useState } from 'react';
import type { BrowserWorkspaceOperation, BrowserWorkspaceResult } from '../../../../shared/browser-workspace.ts';

/** Shows when a request was refused, unless nobody waits for its answer. */
export type WorkspaceRequests = (
  request: Promise<BrowserWorkspaceResult<BrowserWorkspaceOperation>>,
  mode?: 'quietly',
) => Promise<void>;

/** The text key of what went wrong last, and how to ask. */
export function useWorkspaceRequests(): [problemKey: string | undefined, ask: WorkspaceRequests] {
  const [problemKey, setProblemKey] = useState<string>();
  const ask: WorkspaceRequests = async (request, mode) => {
    const answer = await request.catch((error: unknown) => {
      console.warn('[browser] a request failed:', error);
      return { ok: false, error: 'operation-failed' } as const;
    });
    if (!mode) setProblemKey(answer.ok ? undefined : problemOf(answer.error));
  };
  return [problemKey, ask];
}

const problemOf = (error: string) =>
  error === 'storage-unavailable' ? 'browserWorkspace.storageUnavailable' : 'browserWorkspace.failed';
