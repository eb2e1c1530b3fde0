/*
 * Lists the sub-agents of a conversation above a movable divider and shows the transcript of the
 * selected one below it. `listedSpawns` first folds resumed runs into one row per child and puts
 * the running ones on top, and both halves work on that result. The selection is kept as a
 * `spawnId` and looked up anew in each render. The transcript view is keyed by the same id, so
 * another selection mounts it afresh and no loaded state carries over.
 */
import { useState } from 'react';
import type { SubAgentSpawn } from '../../chat/state/agent-events.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { EmptyState } from '../../kit/empty-state.tsx';
import { Icon } from '../../kit/icon.tsx';
import type { QorApi } from '../../qor-api.ts';
import { AgentStatusMark } from '../frame/agent-status-mark.tsx';
import { usePersistedSplitPercent } from '../frame/use-persisted-split-percent.ts';
import { VerticalSplitView } from '../frame/vertical-split-view.tsx';
import { listedSpawns } from './sub-agent-transcript.ts';
import { SubAgentTranscriptView } from './sub-agent-transcript-view.tsx';

export interface SubAgentViewerProps {
  api: QorApi;
  visible: boolean;
  parentSessionId?: string | undefined;
  sideChatSessionId: string | null;
  subAgentSpawns: readonly SubAgentSpawn[];
}

/** The sub-agents of a conversation, and what one of them does. */
export function SubAgentViewer(props: SubAgentViewerProps) {
  const { api, visible, parentSessionId, sideChatSessionId, subAgentSpawns } = props;
  const { t } = useI18n();
  const split = usePersistedSplitPercent(api, 'sidePanelSplitSubagentPercent');
  // An id rather than the spawn itself, because the rows can be new objects in each render. A
  // folded row keeps the `spawnId` of its first run, so a child that is resumed stays selected.
  const [chosen, setChosen] = useState<string>();
  const spawns = listedSpawns(subAgentSpawns);
  // The first row stands in when nothing was chosen yet or the chosen one has left the list.
  const selected = spawns.find(({ spawnId }) => spawnId === chosen) ?? spawns[0];
  // Whoever is looked at stays, also when another one moves to the top.
  if (selected?.spawnId !== chosen) setChosen(selected?.spawnId);
  if (!selected) {
    return (
      <EmptyState
        align="center"
        className="m-auto"
        data-testid="chat-side-panel-subagent-empty"
        title={t('chatPreviewRail.subagentEmpty')}
      />
    );
  }
  return (
    <div data-testid="chat-side-panel-subagent-viewer" className="flex min-h-0 flex-1 flex-col">
      <VerticalSplitView
        topPercent={split.topPercent}
        onDragChange={split.setTopPercent}
        onCommit={split.commitTopPercent}
        ariaLabel={t('chatPreviewRail.resizeSubagentPanels')}
        testId="chat-side-panel-subagent-split-layout"
        separatorTestId="chat-side-panel-subagent-splitter"
        top={
          <div
            role="listbox"
            aria-label={t('chatPreviewRail.subagentListLabel')}
            data-testid="chat-side-panel-subagent-list"
            className="p-1"
          >
            {spawns.map((spawn) => (
              <SpawnRow
                key={spawn.spawnId}
                spawn={spawn}
                isSelected={spawn === selected}
                onSelect={() => setChosen(spawn.spawnId)}
              />
            ))}
          </div>
        }
        bottom={
          <div data-testid="chat-side-panel-subagent-detail" className="flex min-h-0 flex-1 flex-col">
            <SubAgentTranscriptView
              key={selected.spawnId}
              {...{ api, visible, parentSessionId, sideChatSessionId }}
              spawn={selected}
            />
          </div>
        }
      />
    </div>
  );
}

/**
 * Holds only the statuses with a text of their own; `spawnStatusKey` covers `done` and whatever
 * else is not listed.
 */
const STATUS_TEXTS: Readonly<Record<string, string>> = {
  running: 'subAgentCard.statusRunning',
  waiting: 'subAgentCard.statusWaiting',
  error: 'subAgentCard.statusError',
  interrupted: 'subAgentCard.statusInterrupted',
};

/**
 * `Object.hasOwn` keeps names that plain objects inherit, such as `toString`, from being taken for
 * a listed status. So `waiting` gives its own key, while `done` or an unknown status gives
 * `statusDone`.
 */
export const spawnStatusKey = (status: string): string =>
  Object.hasOwn(STATUS_TEXTS, status) ? STATUS_TEXTS[status]! : 'subAgentCard.statusDone';

interface SpawnRowProps {
  spawn: SubAgentSpawn;
  isSelected: boolean;
  onSelect: () => void;
}

function SpawnRow({ spawn: { title, status, toolCallCount }, isSelected, onSelect }: SpawnRowProps) {
  const { t } = useI18n();
  // Only these two statuses get a badge. `running` is shown through `working` instead, and the
  // others are told by the text at the end of the row.
  const badge = status === 'waiting' ? 'waiting' : status === 'error' ? 'error' : null;
  return (
    <button
      type="button"
      role="option"
      aria-selected={isSelected}
      title={title}
      onClick={onSelect}
      className={cn(
        'focus-inside flex h-8 w-full items-center gap-2 rounded-control px-2 text-left text-ui hover:bg-accent/60',
        isSelected && 'bg-accent',
      )}
    >
      <AgentStatusMark
        mark={<Icon name="agent" className="text-muted-foreground" />}
        working={status === 'running'}
        badge={badge}
        hiddenFromAccessibility
      />
      <span className="min-w-0 flex-1 truncate">{title}</span>
      <span className="shrink-0 text-meta text-muted-foreground">
        {t(spawnStatusKey(status))}
        {toolCallCount > 0 && ` · ${t('subAgentCard.toolCalls', { count: toolCallCount })}`}
      </span>
    </button>
  );
}
