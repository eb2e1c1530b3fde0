/*
 * Shows a sub-agent's conversation in a dialog and keeps it up to date while it is open. Spawn
 * frames from the API update the status, entries and tool call count; the sidebar's session row
 * can override the status. The result goes to the transcript view as one spawn record.
 */
import { useEffect, useState } from 'react';
import type { AgentSpawnFrame } from '../../../../shared/agent-spawn-frame.ts';
import type { SubAgentSpawn } from '../../chat/state/agent-events.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Dialog, DialogContent } from '../../kit/dialog.tsx';
import type { QorApi } from '../../qor-api.ts';
import type { SessionRow } from '../../sidebar/sessions/sessions-list.ts';
import { SubAgentTranscriptView } from './sub-agent-transcript-view.tsx';

export interface SubAgentConversationDialogProps {
  api: QorApi;
  session: Pick<SessionRow, 'id' | 'title' | 'originSessionId' | 'attention' | 'running'>;
  onClose: () => void;
}

/** The conversation of a sub-agent that was picked in the sidebar. */
export function SubAgentConversationDialog({ api, session, onClose }: SubAgentConversationDialogProps) {
  const { id, title, originSessionId, attention, running } = session;
  const { t } = useI18n();
  // These initial values are read only at mount, so a change of session needs a remount. Until a
  // frame arrives, the status is done and the entries are empty.
  const [spawn, setSpawn] = useState<SubAgentSpawn>({
    spawnId: id,
    childSessionId: id,
    title,
    status: 'done',
    entries: [],
    toolCallCount: 0,
    ...(originSessionId && { parentSessionId: originSessionId }),
  });
  useEffect(
    () =>
      api.onAgentSpawnEvent((frame) => {
        // Frames of other agents come through the same event, so both child and parent must match.
        if (frame.childSessionId !== id || frame.parentSessionId !== originSessionId) return;
        setSpawn((last) => {
          // A frame may leave out either field, and the last value then stays. An empty list is a
          // value and does replace the entries.
          const { entries = last.entries, toolCallCount = last.toolCallCount } = frame;
          return { ...last, status: statusOf(frame), entries, toolCallCount };
        });
      }),
    [api, id, originSessionId],
  );
  // Attention wins over running: a session with both shows as waiting. With neither, the status
  // from the frames counts.
  const status = attention ? 'waiting' : running ? 'running' : spawn.status;
  return (
    <Dialog
      open
      onOpenChange={(open) => {
        if (!open) onClose();
      }}
    >
      <DialogContent
        size="medium"
        title={title}
        description={t('sidebar.subAgentConversation')}
        data-testid="subagent-conversation-dialog"
        footer={
          <Button size="sm" variant="outline" onClick={onClose}>
            {t('common.close')}
          </Button>
        }
      >
        <div className="-mx-4 flex h-[60vh] flex-col border-y border-border-subtle">
          <SubAgentTranscriptView
            api={api}
            visible
            transcriptScope="sidebar"
            parentSessionId={originSessionId}
            sideChatSessionId={null}
            spawn={{ ...spawn, status }}
          />
        </div>
      </DialogContent>
    </Dialog>
  );
}

/**
 * An explicit status wins over the type. Without one, a frame of type error gives error, and a
 * type other than error or done gives running.
 */
function statusOf({ type, status }: AgentSpawnFrame): string {
  if (status) return status;
  return type === 'error' || type === 'done' ? type : 'running';
}
