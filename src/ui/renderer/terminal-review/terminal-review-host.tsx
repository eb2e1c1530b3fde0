/*
 * Watches a terminal for agents' files that its commands used and writes a warning behind each
 * command concerned. The polling service hands snapshots to ReviewedTerminal, which asks for a
 * refresh when the revision changes. WarningLines then gets a slot for each warning from the
 * anchors and draws into it through a portal, since those elements lie outside React's tree. A
 * click on a warning puts a reveal request into the store.
 */
import { type ReactPortal, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { createPortal } from 'react-dom';
import type { TerminalFileReviewSnapshot } from '../../../contract/types/terminal.ts';
import type { TerminalSessionRef } from '../../../shared/terminal-session.ts';
import { useI18n } from '../i18n-provider.tsx';
import { useWindowService } from '../shell/window-services.ts';
import type { FileReviewBridge } from './file-review-polling.ts';
import { pathBelow } from './path-below.ts';
import type { TerminalBlockAnchors } from './terminal-block-anchors.ts';
import { WarningLine } from './warning-line.tsx';

export interface TerminalReviewHostProps {
  terminalApi: FileReviewBridge;
  session: TerminalSessionRef & { substrate: string };
  /** Another number for each new command. */
  revision: number;
  anchors?: TerminalBlockAnchors;
}

/** Stands beside the view of a terminal. Only what runs on this computer by the user's own hand is looked through. */
export function TerminalReviewHost(props: TerminalReviewHostProps) {
  const { lane, substrate, tabId, terminalSessionId } = props.session;
  if (lane !== 'manual' || substrate !== 'host') return null;
  // A new session in the same tab gets a new key and so a fresh component, without the old
  // session's snapshot.
  return <ReviewedTerminal key={`${tabId} ${terminalSessionId}`} {...props} />;
}

function ReviewedTerminal({ terminalApi, session, revision, anchors }: TerminalReviewHostProps) {
  const { tabId, lane, terminalSessionId } = session;
  const polling = useWindowService('fileReviewPolling');
  const [snapshot, setSnapshot] = useState<TerminalFileReviewSnapshot>();
  const watch = useRef<ReturnType<typeof polling.watch>>(undefined);
  useEffect(() => {
    const started = polling.watch(terminalApi, { tabId, lane, terminalSessionId }, setSnapshot);
    watch.current = started;
    return () => {
      // Cleared before the stop, so that a later refresh cannot reach a watch that has ended.
      watch.current = undefined;
      started.stop();
    };
  }, [polling, terminalApi, tabId, lane, terminalSessionId]);
  // Starts at the current revision: mounting starts the watch and asks for no extra refresh, and
  // only a different number does.
  const seen = useRef(revision);
  useEffect(() => {
    if (seen.current === revision) return;
    seen.current = revision;
    watch.current?.refresh();
  }, [revision]);
  return anchors && snapshot && <WarningLines {...{ tabId, snapshot, anchors }} />;
}

interface WarningLinesProps {
  tabId: string;
  snapshot: TerminalFileReviewSnapshot;
  anchors: TerminalBlockAnchors;
}

function WarningLines({ tabId, snapshot, anchors }: WarningLinesProps): ReactPortal[] {
  const { t, locale } = useI18n();
  const reviews = useWindowService('terminalFileReviews');
  // The version rises when a command's marker is set or goes, so the lines are placed anew even if
  // the snapshot stays the same.
  useSyncExternalStore(anchors.subscribe, () => anchors.version);
  const warnings = snapshot.warnings.filter(({ files }) => files.length > 0);
  // Taken after warnings without files are dropped, so the action falls to one that can be drawn.
  // An empty list gives -Infinity, which does no harm as there is nothing to map.
  const newest = Math.max(...warnings.map(({ blockId }) => blockId));
  return warnings.flatMap(({ blockId, command, files }) => {
    const slot = anchors.attach(blockId); // the same one each time
    // The row is gone, full or was never noted: this warning is left out and the others still
    // show.
    if (!slot) return [];
    const names = files.map((path) => pathBelow(snapshot.cwd, path));
    const list = new Intl.ListFormat(locale, { type: 'conjunction' }).format(names);
    const line = (
      <WarningLine
        columns={slot.columns}
        actionable={blockId === newest}
        sentence={t('terminalFileReview.annotation', { files: list })}
        viewLabel={t('terminalFileReview.viewChanges')}
        onView={() => reviews.requestReveal(tabId, files[0])}
        {...{ names, command }}
      />
    );
    return [createPortal(line, slot.container, String(blockId))];
  });
}
