/*
 * Draws the message field of a side chat and hands what is written there to that conversation. The
 * draft is looked up by the conversation's `RetainedChatState`, so a field mounted again for the
 * same conversation finds its text. Settings decide the model and the attachment policy, and the
 * policy governs what the draft may carry. On sending, `sendDraft` takes the draft through the
 * local `send`, which adds the pane's own session and surface before it calls `chat.send`.
 * Acceptance and refusal come back through callbacks, which also clear the warning above the
 * field.
 */
import { useState, useSyncExternalStore } from 'react';
import type { UserIntentToken } from '../../../../bridge/globals.ts';
import type { PaneSurface } from '../../../../contract/types/side-chat.ts';
import type { AppSettings } from '../../../../shared/app-settings.ts';
import { useSettingsListener } from '../../hooks/use-settings-listener.ts';
import type { QorApi } from '../../qor-api.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { attachmentNotices } from '../composer/attachment-notices.ts';
import { composerAttachmentPolicy } from '../composer/attachment-policy.ts';
import { ComposerDraft } from '../composer/composer-draft.ts';
import type { ComposerOffers } from '../composer/composer-menu.ts';
import { Composer } from '../composer/composer.tsx';
import { sendDraft } from '../composer/send-draft.ts';
import { useComposerAttachments } from '../composer/use-composer-attachments.ts';
import type { SendOptions } from './chat-sends.ts';
import type { RetainedChatState } from './retained-chat-state.ts';

export interface SideChatComposerProps {
  api: QorApi;
  chat: RetainedChatState;
  chatGroupId: string;
  surface: PaneSurface | undefined;
  /** Nothing takes the warning back. */
  onWarning: (text?: string) => void;
}

// What a side chat leaves to the main chat.
const NO_OFFERS: ComposerOffers = {
  rolePresets: [],
  activePresetId: undefined,
  onSelectPreset: () => {},
  plugins: [],
  onSelectPlugin: () => {},
  onRunMcpPrompt: () => {},
  onRunPluginPrompt: () => {},
};

/** What was written waits as long as its conversation is kept. */
const drafts = new WeakMap<RetainedChatState, ComposerDraft>();

/**
 * Creates the draft at the first request and returns the same one afterwards. The render calls
 * this each time, and the subscription to `draft.subscribe` relies on getting an unchanged object.
 */
function draftOf(chat: RetainedChatState): ComposerDraft {
  const draft = drafts.get(chat) ?? new ComposerDraft();
  drafts.set(chat, draft);
  return draft;
}

export function SideChatComposer({ api, chat, chatGroupId, surface, onWarning }: SideChatComposerProps) {
  const chatGroups = useWindowService('chatGroups');
  const [llm, setLlm] = useState<AppSettings['llm'] | undefined>(useWindowService('startSettings').llm);
  useSettingsListener(api, (settings) => setLlm(settings.llm));
  const [slashPickerOpen, setSlashPickerOpen] = useState(false);
  const draft = draftOf(chat);
  const { attachments: attached } = useSyncExternalStore(draft.subscribe, draft.getSnapshot);
  const { isStreaming, sessionId } = useSyncExternalStore(chat.subscribe, chat.read);

  // Stays undefined while there are no settings, or when the chosen provider has no entry among
  // the vendors.
  const llmModel = llm?.vendors[llm.provider]?.model;
  const policy = composerAttachmentPolicy({ attachments: attached, llmVendor: llm?.provider, llmModel });
  const composerId = `side:${chatGroupId}`; // the pane's main chat has a composer too
  const attachments = useComposerAttachments(composerId, draft, policy, attachmentNotices(onWarning));

  // The chat of a pane's page or terminal belongs to that pane's conversation.
  const originSessionId = () => chatGroups.read(chatGroupId.replace(/^pane:/, ''))?.currentSessionId || undefined;
  const send = (text: string, userIntent?: UserIntentToken, options: SendOptions = {}) => {
    const { attachments: parts = [], onAccepted, onRefused } = options;
    // Read when sending, not when rendering, so a pane that has since moved to another
    // conversation is named correctly. `pane:2` asks the registry for group `2`, while `main` has
    // no prefix and is asked for unchanged. An empty session id becomes undefined, and the field
    // is then left out of the request.
    const origin = originSessionId();
    return chat.send(text, {
      attachments: parts,
      ...(userIntent && { userIntent }),
      ...(origin && { originSessionId: origin }),
      ...(surface && { surface }),
      onAccepted: () => {
        onAccepted?.();
        onWarning();
      },
      // A refusal clears the warning only if it is already shown elsewhere; otherwise a warning
      // set by the caller's `onRefused` would vanish at once.
      onRefused: (refusal) => {
        onRefused?.(refusal);
        if (refusal.isShown) onWarning();
      },
    });
  };
  return (
    <Composer
      chatGroupId={composerId}
      sessionId={sessionId ?? ''}
      draft={draft}
      attachments={attachments}
      surface={api}
      policy={policy}
      disabled={false}
      sendBlocked={false}
      streaming={isStreaming}
      hasApiKey={undefined}
      llmModel={llmModel}
      recallInputs={() => chat.read().entries.flatMap((entry) => (entry.kind === 'user' ? entry.text : []))}
      commandActions={[]}
      offers={NO_OFFERS}
      slashPickerOpen={slashPickerOpen}
      onSlashPickerOpenChange={setSlashPickerOpen}
      onSend={(userIntent) => void sendDraft(draft, { send }, userIntent, { onRefused: onWarning })}
      onCancel={() => void chat.stop()}
      onWarning={onWarning}
    />
  );
}
