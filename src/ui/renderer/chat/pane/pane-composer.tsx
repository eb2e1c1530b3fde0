/*
 * Joins the pane's stores, the settings and the window's slots into the column around the
 * composer. PaneComposer reads them, derives what the model can take and what the draft would
 * cost, and passes the results down. Estimates, memory notices and the project choice have their
 * own functions, each with its own subscriptions. What the user does goes back to the stores,
 * which then cause the next render.
 */
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { resolveModelPricing } from '../../../../shared/models/pricing.ts';
import { resolveContextWindowForRoute } from '../../../../shared/models/route-facts.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { useOpenSettings } from '../../notices/open-settings.ts';
import { useSlots } from '../../shell/slot-lists.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { useOpenProjects } from '../../sidebar/projects/open-projects.ts';
import { attachmentNotices } from '../composer/attachment-notices.ts';
import { composerAttachmentPolicy } from '../composer/attachment-policy.ts';
import { Composer } from '../composer/composer.tsx';
import type { CommandAction } from '../composer/inline-slash.ts';
import { earlierInputs } from '../composer/input-history.ts';
import { useComposerAttachments } from '../composer/use-composer-attachments.ts';
import { reportedTokens, useContextBudget } from '../state/context-budget.ts';
import { MessageQueuePanel } from '../state/message-queue-panel.tsx';
import { useChatValue } from '../state/use-chat-state.ts';
import { CostBadge } from './cost/cost-badge.tsx';
import { draftTokens } from './cost/draft-tokens.ts';
import { usePreSendCostEstimate } from './cost/pre-send-cost.ts';
import { usePromptRuns } from './dialogs/prompt-runs.tsx';
import { MemoryFixCard } from './memory/memory-fix-card.tsx';
import { useMemoryFix } from './memory/memory-fixes.ts';
import { MemorySaveNoticeList } from './memory/memory-save-notice-list.tsx';
import { useMemorySaveNotices } from './memory/memory-save-notices.ts';
import { ApiKeyChip } from './notices/api-key-chip.tsx';
import { PaneBands } from './pane-bands.tsx';
import type { PaneStores } from './pane-stores.ts';
import { LatestChanges } from './review/latest-changes.tsx';
import { lacksProvider } from './status/active-chat-model.ts';
import { ContextRing } from './status/context-ring.tsx';
import { InputStatusRow } from './status/input-status-row.tsx';
import { useReasoningControl } from './status/reasoning-control.ts';
import { SessionGoalChip } from './status/session-goal-chip.tsx';
import { SessionTasksPanel } from './status/session-tasks-panel.tsx';
import { ShellTasks } from './status/shell-tasks.tsx';
import type { StatusData } from './status/use-status-bar-vendor.ts';
import { ProjectSelector } from './surroundings/project-selector.tsx';
import { useComposerMenuKey } from './use-composer-menu-key.ts';
import { usePluginOffers } from './use-plugin-offers.ts';

interface PaneComposerProps {
  pane: PaneStores;
  status: StatusData;
  commandActions: readonly CommandAction[];
  /** The agent cannot go on without a decision. */
  awaitsUser: boolean;
  /** An earlier state is looked at: nothing can be said to it. */
  isReadOnly: boolean;
}

/** Where the user writes, with all that stands around it. */
export function PaneComposer(props: PaneComposerProps) {
  const { pane, status, isReadOnly } = props;
  const { chatGroupId, surface, chat, draft, roles, queue, sending, sessions, warning } = pane;
  const api = useWindowService('api');
  const openSettings = useOpenSettings();
  const navigation = useWindowService('viewNavigation');
  // Renamed because status already means the settings and model data from the props.
  const { currentSessionId, status: sessionStatus } = useSyncExternalStore(sessions.subscribe, sessions.getSnapshot);
  const streaming = useChatValue(chat, (state) => state.streaming);
  const questions = useChatValue(chat, (state) => state.askQuestions);
  const { text, attachments: attached } = useSyncExternalStore(draft.subscribe, draft.getSnapshot);
  const [slashPickerOpen, setSlashPickerOpen] = useState(false);
  useComposerMenuKey(setSlashPickerOpen);

  const { llm, marketplace, chat: chatSettings } = status.settings;
  // These facts feed the attachment policy, the estimates and the reasoning control. They are
  // worked out again only when the model settings or the marketplace settings change.
  const facts = useMemo(
    () => resolveContextWindowForRoute(llm, marketplace.installedProviderPresets),
    [llm, marketplace],
  );
  // Comes before useComposerAttachments, which needs the policy. It looks at the attachments
  // already in the draft as well as at the model, so it is worked out again on each render.
  const policy = composerAttachmentPolicy({
    attachments: attached,
    llmVendor: llm.provider,
    llmModel: facts.model,
    llmRouteModalities: facts,
  });
  // Problems with attachments are shown through the pane's warning, and so appear in PaneBands
  // above the composer.
  const attachments = useComposerAttachments(chatGroupId, draft, policy, attachmentNotices(warning.show));
  const prompts = usePromptRuns({ chat, surface, onWarning: warning.show });
  const { budget, cost } = useEstimates(props, facts, draftTokens(text, attached));
  const reasoning = useReasoningControl(llm, facts);
  // Without a provider the API key chip replaces the project selector and sending is blocked,
  // although the user can still write.
  const hasNobody = lacksProvider(status.activeChatModel);
  // Of the two docks just the first registered view is used, and none when the list is empty. The
  // slots above the composer and in the status row show every entry instead.
  const [questionDock] = useSlots('questionDock');
  const [approvalDock] = useSlots('approvalDock');
  const above = useSlots('composerAbove');
  const statusSlots = useSlots('statusRow');
  // The rename to View matters: JSX takes a lowercase tag name for an HTML element, not for a
  // component.
  const slotsAt = (side: 'start' | 'end') =>
    statusSlots
      .filter((slot) => slot.side === side)
      .map(({ key, view: View }) => <View key={key} {...{ chatGroupId }} />);

  // The order here is the order on screen, from added views and notices down to the input and its
  // status row. Sending waits until the session is 'shown' and a provider exists, while a
  // read-only view disables the composer altogether. Two hooks are called inside the offers prop,
  // so the Composer must not be put behind a condition: that would change the order of hooks
  // between renders. Past inputs are read from the chat when they are recalled, so they need no
  // subscription. The cost badge also needs a draft that is more than blanks.
  return (
    <div
      data-composer-placement=""
      className="relative mx-auto flex w-[min(48rem,100%-2rem)] shrink-0 flex-col gap-2 pb-1"
    >
      {above.map(({ key, view: View }) => (
        <View key={key} chatGroupId={chatGroupId} />
      ))}
      <PaneBands
        pane={pane}
        contextUse={budget.contextOverflowPct}
        autoCompactEnabled={chatSettings.autoCompact}
        isReadOnly={isReadOnly}
      />
      {approvalDock && <approvalDock.view chatGroupId={chatGroupId} />}
      {questionDock && questions.length > 0 && (
        <questionDock.view requests={questions} onResolved={chat.resolveAskQuestion} />
      )}
      <MemoryParts pane={pane} sessionId={currentSessionId} hasText={text.trim() !== ''} />
      <LatestChanges pane={pane} sessionId={currentSessionId} />
      <MessageQueuePanel
        store={queue.store}
        heldByApproval={props.awaitsUser}
        onSendNow={({ id }) =>
          queue.delivery.sendPending({ itemIds: [id], intent: surface.captureUserKeyboardIntent(), deferSend: false })
        }
      />
      {hasNobody ? <ApiKeyChip onOpenSettings={openSettings} /> : <NewChatProject pane={pane} />}
      <Composer
        {...{ chatGroupId, draft, attachments, surface, policy, streaming, slashPickerOpen }}
        sessionId={currentSessionId}
        disabled={isReadOnly}
        sendBlocked={sessionStatus !== 'shown' || hasNobody}
        hasApiKey={status.activeChatModel && !hasNobody}
        llmModel={facts.model}
        recallInputs={() => earlierInputs(chat.getSnapshot().entries)}
        commandActions={props.commandActions}
        offers={{
          ...useSyncExternalStore(roles.subscribe, roles.getSnapshot),
          ...{ onSelectPreset: roles.select, onSelectPlugin: navigation.handleViewSelect },
          ...prompts,
          plugins: usePluginOffers(),
        }}
        onSlashPickerOpenChange={setSlashPickerOpen}
        onSend={sending.send}
        onCancel={() => void chat.stop()}
        onWarning={warning.show}
      />
      <InputStatusRow
        statusRow={status}
        ringSlot={<ContextRing {...budget} />}
        tasksSlot={<SessionTasksPanel api={api} sessionId={currentSessionId} />}
        goalSlot={<SessionGoalChip api={api} sessionId={currentSessionId} />}
        startSlot={
          <>
            <ShellTasks api={surface} sessionId={currentSessionId} composer={draft} />
            {slotsAt('start')}
          </>
        }
        endSlot={
          <>
            {slotsAt('end')}
            {cost && text.trim() !== '' && <CostBadge {...cost} />}
          </>
        }
        reasoning={reasoning}
        onOpenModelSettings={() => openSettings('llm')}
        onOpenPermissions={() => openSettings('permissions')}
        onOpenApprovalQueue={() => openSettings('permissions')}
      />
      {prompts.dialogs}
    </div>
  );
}

/** Computed when something was counted or written, not with each piece of an answer. */
function useEstimates(
  { pane: { chat }, status }: PaneComposerProps,
  facts: ReturnType<typeof resolveContextWindowForRoute>,
  draftTokenEstimate: number,
) {
  const { llm } = status.settings;
  const { model, contextWindow, inputLimit, output, reportedPricing, baseUrl } = facts;
  // The results of these two calls are dropped on purpose. They are there to render again when the
  // reported tokens change or a turn settles.
  useChatValue(chat, (state) => reportedTokens(state.entries));
  useChatValue(chat, (state) => state.settledTurn);
  // Read without subscribing: a subscription to the entries would repeat the estimates for each
  // streamed piece.
  const { entries } = chat.getSnapshot();
  const budget = useContextBudget({
    ...{ entries, contextWindow, inputLimit, draftTokenEstimate },
    llmVendor: llm.provider,
    llmModel: model,
  });
  // Prices reported for the route and its base URL are passed on only when present. The user's
  // overrides come with llm, so a change to them computes the pricing again.
  const pricing = useMemo(
    () =>
      resolveModelPricing(llm.provider, model, llm.pricingOverrides, {
        ...(reportedPricing && { reported: reportedPricing }),
        ...(baseUrl && { baseUrl }),
      }),
    [llm, model, reportedPricing, baseUrl],
  );
  // Takes the same entries and draft estimate as the budget, so the ring and the badge speak of
  // the same draft.
  const cost = usePreSendCostEstimate({
    ...{ entries, pricing },
    draftTokens: draftTokenEstimate,
    vendor: llm.provider,
    maxOutputTokens: output.effective,
    outputLimitSource: output.effectiveSource,
    enabled: status.activeChatModel?.kind === 'api', // a plan has no price for a message
  });
  return { budget, cost };
}

/**
 * Keeps the subscriptions for memory notices and note corrections in a component of their own, so
 * a new notice does not render the whole composer again.
 */
function MemoryParts({ pane, sessionId, hasText }: { pane: PaneStores; sessionId: string; hasText: boolean }) {
  const api = useWindowService('api');
  const fixes = useWindowService('memoryFixes');
  const navigation = useWindowService('viewNavigation');
  const fixed = useMemoryFix(pane.chatGroupId);
  const notices = useMemorySaveNotices(api, sessionId);
  // The effect does nothing but clean up. When the session changes or the component goes away, it
  // clears the correction, which would otherwise stand over the next conversation.
  useEffect(() => () => fixes.set(pane.chatGroupId, undefined), [fixes, pane, sessionId]);
  // Viewing opens the memory view as a whole and does not use the title. Retrying replaces the
  // draft with the start of a /remember command for the user to complete, and sends nothing by
  // itself.
  return (
    <>
      <MemorySaveNoticeList
        {...notices}
        undo={(key) => void notices.undo(key)}
        onView={() => navigation.handleViewSelect('memory')}
        onRetry={() => pane.draft.setText('/remember ')}
        composerHasText={hasText}
      />
      {fixed && <MemoryFixCard memory={fixed} onDismiss={() => fixes.set(pane.chatGroupId, undefined)} />}
    </>
  );
}

/** Before anything was said, the conversation can still be moved to another project. */
function NewChatProject({ pane: { sessions, chat, warning } }: { pane: PaneStores }) {
  const { t } = useI18n();
  const projects = useWindowService('projects');
  const open = useOpenProjects();
  const { status, currentSessionProject } = useSyncExternalStore(sessions.subscribe, sessions.getSnapshot);
  // Streaming is checked too, so the selector is gone once an answer has begun, even if no entry
  // exists yet.
  const isEmpty = useChatValue(chat, (state) => state.entries.length === 0 && !state.streaming);
  // With an unknown session, PaneBands offers a retry instead.
  if (!isEmpty || status === 'unknown') return null;
  // Choosing a project starts a new session there. A failure is shown as a pane warning, with the
  // readable message if there is one and the error value if not.
  return (
    <ProjectSelector
      activeProject={currentSessionProject}
      projects={open.projects}
      onSelectProject={(project) => void sessions.startNew(project)}
      onRefreshProjects={projects.refresh}
      onProjectError={(_operation, error, message) =>
        warning.show(`${t('sidebar.projectAddFailed')}: ${message ?? error}`)
      }
    />
  );
}
