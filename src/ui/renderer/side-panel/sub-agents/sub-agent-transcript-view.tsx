/*
 * Shows what one sub-agent said and did, from two sources: the entries that stream in on `spawn`,
 * and the stored transcript that `useStoredTranscript` asks for through `api`. `mergedEntries`
 * joins the two, `withInstructions` puts the task first, and the result goes to `Transcript`. The
 * hook keeps each answer together with a key made of place, session ids and phase, and uses it
 * only while that key is still the current one. The notices for loading and failure stand outside
 * the transcript, so they can show together with entries.
 */
import { useEffect, useMemo, useState } from 'react';
import type { AppSettings } from '../../../../shared/app-settings.ts';
import { historyToEntries } from '../../../../shared/chat-stream-state.ts';
import type { TranscriptDisplayMessage } from '../../../../shared/transcript-display-message.ts';
import type { TranscriptEntries } from '../../../../shared/transcript-entries.ts';
import type { SubAgentSpawn } from '../../chat/state/agent-events.ts';
import { Transcript } from '../../chat/transcript/transcript.tsx';
import { TranscriptViewport } from '../../chat/transcript/transcript-viewport.tsx';
import { useSettingsListener } from '../../hooks/use-settings-listener.ts';
import { useI18n } from '../../i18n-provider.tsx';
import type { QorApi } from '../../qor-api.ts';
import { hasEnded, mergedEntries, withInstructions } from './sub-agent-transcript.ts';

export interface SubAgentTranscriptViewProps {
  api: QorApi;
  visible: boolean;
  parentSessionId?: string | undefined;
  /** "sidebar" reads any stored conversation of a sub-agent, not just those of the pane's own. */
  transcriptScope?: 'sidebar';
  sideChatSessionId: string | null;
  spawn: SubAgentSpawn;
}

/**
 * The key says which request the result answers, for a failure as well as for entries, so an old
 * failure is not shown for a new request.
 */
type Load = { key: string; entries: TranscriptEntries } | { key: string; failed: true };

/**
 * One shared array, so that `stored` keeps its identity between renders while nothing is loaded; a
 * fresh `[]` each time would make the memo below run again on every render.
 */
const nothing: TranscriptEntries = [];

/** The conversation of one sub-agent, also while it works. */
export function SubAgentTranscriptView(props: SubAgentTranscriptViewProps) {
  const { api, visible, spawn } = props;
  const { spawnId, status, instructions, childSessionId, entries: live, errorMessage } = spawn;
  const { t } = useI18n();
  const load = useStoredTranscript(props);
  const stored = load.entries ?? nothing;
  // Without a `childSessionId` nothing can have been loaded, so the live entries are taken as they
  // are.
  const entries = useMemo(
    () => withInstructions(childSessionId ? mergedEntries(stored, live) : live, instructions),
    [childSessionId, stored, live, instructions],
  );
  const [level, setLevel] = useState<AppSettings['chat']['processingDisplayLevel']>('full');
  useSettingsListener(api, ({ chat }) => setLevel(chat.processingDisplayLevel));
  // A failed load is told only once the sub-agent has ended. Until then the live entries go on,
  // and the change of phase starts another load.
  const hasFailed = load.hasFailed && hasEnded(spawn);
  return (
    <div data-testid="chat-side-panel-subagent-transcript" className="flex min-h-0 flex-1 flex-col">
      {load.isLoading && (
        <p role="status" className="px-4 pt-3 text-meta text-muted-foreground">
          {t('subAgentCard.transcriptLoading')}
        </p>
      )}
      {hasFailed && (
        <p role="alert" className="px-4 pt-3 text-ui text-destructive">
          {t('subAgentCard.transcriptLoadFailed')}
        </p>
      )}
      {entries.length > 0 ? (
        <TranscriptViewport>
          <Transcript
            entries={entries}
            streaming={status === 'running'}
            observeTerminal={visible && childSessionId !== undefined && usesTerminal(entries)}
            currentSessionId={childSessionId ?? spawnId}
            workGroupsForceOpen
            processingDisplayLevel={level}
          />
        </TranscriptViewport>
      ) : (
        !load.isLoading && !hasFailed && <p className="p-4 text-ui text-muted-foreground">{t(stateText(status))}</p>
      )}
      {errorMessage && (
        <p role="alert" className="m-3 rounded-control border border-destructive/25 bg-destructive/8 px-3 py-2 text-ui">
          {errorMessage}
        </p>
      )}
    </div>
  );
}

const usesTerminal = (entries: TranscriptEntries): boolean =>
  entries.some((entry) => entry.kind === 'tool_group' && entry.tools.some(({ name }) => name.startsWith('terminal_')));

function stateText(status: string): string {
  if (status === 'running') return 'subAgentCard.statusRunning';
  return status === 'waiting' ? 'subAgentCard.statusWaiting' : 'subAgentCard.summaryLabel';
}

function useStoredTranscript(props: SubAgentTranscriptViewProps) {
  const { api, parentSessionId, transcriptScope: scope, sideChatSessionId, spawn } = props;
  const { childSessionId } = spawn;
  // The spawn's own parent wins over that of the pane; with neither, `canLoad` is false and no
  // request is made.
  const originSessionId = spawn.parentSessionId ?? parentSessionId;
  const isOfSideChat = sideChatSessionId !== null && sideChatSessionId === spawn.parentSessionId;
  // What was not stored while it worked is read again at its end.
  const phase = hasEnded(spawn) ? 'terminal' : 'active';
  const place = scope ?? (isOfSideChat ? 'side-chat' : 'tile');
  // Separates "nothing to load" from "not loaded yet": without both ids the view is neither
  // loading nor failed, and the text for the status can show.
  const canLoad = originSessionId !== undefined && childSessionId !== undefined;
  // The phase is part of the key, so a spawn going from `running` to `done` turns `tile, p, c,
  // active` into `tile, p, c, terminal`. The effect then runs again with the same ids, and until
  // its answer arrives `entries` is undefined.
  const key = [place, originSessionId, childSessionId, phase].join('\u0001');
  const [load, setLoad] = useState<Load>();
  useEffect(() => {
    if (originSessionId === undefined || childSessionId === undefined) return undefined;
    // Belongs to this one run of the effect; the cleanup clears it, so a late answer to an earlier
    // request cannot replace a newer one.
    let isWanted = true;
    const request = { originSessionId, childSessionId };
    const answer = isOfSideChat
      ? api.sideChat.getSubAgentTranscript(request)
      : api.chatGetSubAgentTranscript({ ...request, ...(scope && { scope }) });
    // An answer that is not `ok`, a rejected call and an error thrown while the messages are
    // converted all end as the same `failed` result, because `catch` stands behind the conversion.
    void answer
      .then((given): Load => {
        if (!given.ok) return { key, failed: true };
        return { key, entries: historyToEntries((given.messages ?? []) as TranscriptDisplayMessage[]) };
      })
      .catch((): Load => ({ key, failed: true }))
      .then((result) => {
        if (isWanted) setLoad(result);
      });
    return () => {
      isWanted = false;
    };
  }, [api, key, originSessionId, childSessionId, isOfSideChat, scope]);
  // Compared while rendering, since the effect runs only afterwards: in the first render with a
  // new key the old result is already ignored.
  const current = load?.key === key ? load : undefined;
  return {
    isLoading: canLoad && current === undefined,
    hasFailed: current !== undefined && 'failed' in current,
    entries: current && 'entries' in current ? current.entries : undefined,
  };
}
