/*
 * Renders the input area of a chat group and connects its parts. The draft object owns the text,
 * caret and attachments; the component subscribes to its snapshot, and the textarea's events write
 * back through the draft's methods, which leads to the next render. From the same text and caret
 * it works out the slash and mention menus, and both go to the key handler together with the input
 * history and the suggested reply. Sending goes through one local function for button and keyboard
 * alike, while pastes and dropped files are handed to the attachment intake.
 */
import { type ClipboardEvent, useEffect, useId, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { ChatGroupSurface, QorNamespace, UserIntentToken } from '../../../../bridge/globals.ts';
import { MAIN_CHAT_GROUP_ID } from '../../../../contract/app-contract.ts';
import { suggestedReplies, useSuggestedReplies } from '../../hooks/use-suggested-replies.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { TEST_IDS } from '../../kit/test-ids.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { Icon } from '../../kit/icon.tsx';
import { wordBreaksOf } from '../word-breaks.ts';
import { AttachmentChips } from './attachment-chips.tsx';
import type { AttachmentIntake } from './attachment-intake.ts';
import { attachmentProblem } from './attachment-notices.ts';
import type { ComposerAttachmentPolicy } from './attachment-policy.ts';
import { optionId } from './caret-menu.tsx';
import { takePaste } from './clipboard-paste.ts';
import type { ComposerDraft } from './composer-draft.ts';
import { handleComposerKey } from './composer-keys.ts';
import type { ComposerOffers } from './composer-menu.ts';
import { composerPlaceholder } from './composer-placeholder.ts';
import { type CommandAction, useInlineSlash, useInlineSources } from './inline-slash.ts';
import { InlineSlashMenu } from './inline-slash-menu.tsx';
import { type AttachDisabledReason, InputActionBar } from './input-action-bar.tsx';
import { InputHistory } from './input-history.ts';
import { McpResourceTemplateDialog } from './mcp-resource-template-dialog.tsx';
import { ResourceMentionMenu } from './resource-mention-menu.tsx';
import { SuggestedReplyHint } from './suggested-reply-hint.tsx';
import { triggerTokenAt } from './trigger-menu.ts';
import { useMentions } from './use-mentions.ts';

export interface ComposerProps {
  chatGroupId: string;
  sessionId: string;
  draft: ComposerDraft;
  attachments: AttachmentIntake;
  surface: Pick<ChatGroupSurface, 'captureUserKeyboardIntent' | 'chatListCustomCommands'>;
  policy: ComposerAttachmentPolicy;
  /** Nothing can be done here, such as in an old state of the conversation. */
  disabled: boolean;
  /** The user may write, but not send. */
  sendBlocked: boolean;
  streaming: boolean;
  hasApiKey: boolean | undefined;
  /** The model that answers, to name it where it takes no images. */
  llmModel: string | undefined;
  /** Earlier inputs, the newest last; asked when an arrow key wants one. */
  recallInputs: () => readonly string[];
  commandActions: readonly CommandAction[];
  offers: ComposerOffers;
  slashPickerOpen: boolean;
  onSlashPickerOpenChange: (open: boolean) => void;
  onSend: (userIntent: UserIntentToken) => void;
  onCancel: () => void;
  onWarning: (text: string) => void;
}

const openExternal = (path: string) =>
  (globalThis as unknown as { qor: Pick<QorNamespace, 'attach'> }).qor.attach.openExternal(path);

/** Where the user writes: the text, what is attached to it, and the buttons below. */
export function Composer(props: ComposerProps) {
  // The remaining props are read from props directly, since the hooks and child components below
  // take some of them on whole.
  const { chatGroupId, draft, attachments, surface, policy, disabled, streaming, onWarning } = props;
  const { t } = useI18n();
  const { text, caret, attachments: attached, sending } = useSyncExternalStore(draft.subscribe, draft.getSnapshot);
  const [focused, setFocused] = useState(false);
  const [isComposing, setComposing] = useState(false);
  // The initializer runs on the first render only, so one history lives as long as the composer
  // and keeps its place between key presses.
  const [history] = useState(() => new InputHistory());
  const box = useRef<HTMLDivElement>(null);
  // Set on a key press and used up by the paste that follows. It is a ref because no rendering
  // depends on it.
  const isPlainPaste = useRef(false);
  // The text last copied or cut from this field, so that a paste can be compared with it.
  const ownText = useRef('');
  const menuId = useId();
  const suggestion = useSuggestion(chatGroupId, props.sessionId);

  // There is no dependency list, so this runs after every render and before the browser paints.
  // Giving a controlled textarea a new value can move its caret, and the draft has to put it back
  // before the user sees the jump.
  useLayoutEffect(() => draft.placeCaret());

  // Menus need a focused, writable field. During an input method's composition the text is still
  // provisional, so nothing is offered for it.
  const canComplete = focused && !disabled && !isComposing;
  // Decides only whether tools and skills are worth loading; the slash hook looks for its token
  // itself.
  const isSlash = canComplete && triggerTokenAt(text, caret, '/') !== undefined;
  const slash = useInlineSlash({
    text,
    caret,
    isComposing,
    enabled: canComplete,
    commandActions: props.commandActions,
    plugins: props.offers.plugins,
    ...useInlineSources(useWindowService('api'), isSlash),
    onSelectPlugin: props.offers.onSelectPlugin,
    onReplace: draft.replaceRange,
  });
  const mentions = useMentions({ text, caret, enabled: canComplete, draft, attachments, onWarning });
  // Slash comes first here as it does in the list given to the key handler. Both menus are
  // rendered with the same menuId, so the ARIA attributes of the textarea point at the right one
  // whichever is open.
  const openMenu = [slash, mentions.menu].find(({ open }) => open);

  const hasDraft = text.trim() !== '';
  const problem = attachmentProblem(policy, props.llmModel);
  // The wider lock: besides a blocked chat it covers a send still under way and attachments that
  // the current policy does not allow. Typing stays possible in those cases, because readOnly
  // follows disabled alone.
  const isSendBlocked = disabled || props.sendBlocked || sending || problem !== undefined;
  const send = () => {
    // The key handler calls this function too, so the disabled state of the button is not enough
    // to stop a send.
    if (isSendBlocked) return;
    suggestedReplies.clearDismissal();
    // The intent is captured synchronously, within the key press or click that asked for the send,
    // and only once the check above has passed.
    props.onSend(surface.captureUserKeyboardIntent());
  };
  const paste = (event: ClipboardEvent) => {
    const isPlain = isPlainPaste.current;
    // Cleared before the disabled check. Otherwise a plain paste that was ignored would leave the
    // flag set, and the next ordinary paste would count as plain.
    isPlainPaste.current = false;
    if (disabled) return;
    const gesture = { clipboardData: event.clipboardData, isPlain, ownText: ownText.current };
    // The default is prevented only if the paste was taken over. In the other case the browser
    // inserts the text, and it reaches the draft through onChange.
    if (takePaste(gesture, { draft, attachments, onWarning })) event.preventDefault();
  };
  const rememberCopy = () => {
    const field = draft.textarea();
    // Works for cut as well, since the event comes before the browser removes the selection. With
    // nothing selected both offsets are equal and the remembered text becomes empty.
    if (field) ownText.current = field.value.slice(field.selectionStart, field.selectionEnd);
  };

  // No room left in the draft counts as full. The reason is kept apart from disabled, which turns
  // the button off without giving one.
  const attachDisabledReason = whyNotAttach(props, draft.room() === 0);
  return (
    <div className="flex flex-col gap-2">
      {problem && (
        <p
          role="status"
          data-testid="composer-attachment-problem"
          className="flex items-start gap-2 rounded-card border border-warning/25 bg-warning/8 px-3 py-2 text-ui"
        >
          <span className="flex h-[1lh] items-center">
            <Icon name="warning" className="text-warning" />
          </span>
          {problem}
        </p>
      )}
      <AttachmentChips attachments={attached} onOpen={openExternal} onRemove={draft.remove} />
      <div
        ref={box}
        data-tour-anchor="composer-input"
        className="rounded-composer border border-border-strong bg-input-bar-bg transition-colors focus-within:has-[textarea:focus]:border-ring/60"
        onDragOver={(event) => {
          // A browser allows a drop only where dragover was cancelled. Limiting this to files
          // leaves dragged text to the textarea's own handling.
          if (event.dataTransfer.types.includes('Files')) event.preventDefault();
        }}
        onDrop={(event) => {
          const files = [...event.dataTransfer.files];
          // Dropped text carries no files and is left to the browser.
          if (files.length === 0) return;
          event.preventDefault();
          event.stopPropagation();
          // Checked after the event was cancelled: in a disabled composer the files are ignored,
          // but the browser still must not open them in place of the app.
          if (!disabled) void attachments.handleDropFiles(files);
        }}
      >
        <div className="relative">
          <textarea
            ref={draft.bindField}
            value={text}
            readOnly={disabled}
            aria-label={t('composer.inputLabel')}
            aria-autocomplete="list"
            aria-controls={openMenu && menuId}
            aria-activedescendant={openMenu && optionId(menuId, openMenu.activeIndex)}
            aria-describedby={suggestion === undefined ? undefined : `${menuId}-suggestion`}
            placeholder={composerPlaceholder(
              {
                subscriptionPending: policy.runtimePending,
                subscriptionUnavailable: policy.runtimeUnavailable,
                hasApiKey: props.hasApiKey,
                suggestedReplies: suggestion !== undefined,
                streaming,
              },
              t,
            )}
            data-testid={TEST_IDS.composer}
            className={cn(
              'block field-sizing-content max-h-[40cqh] min-h-[calc(2lh+1rem)] w-full resize-none bg-transparent px-4 pt-3 pb-1 text-read outline-none',
              sending && 'text-muted-foreground',
              wordBreaksOf(text),
            )}
            onChange={({ target }) => draft.type(target.value, target.selectionStart)}
            onSelect={({ currentTarget }) => draft.moveCaret(currentTarget.selectionStart)}
            onFocus={() => setFocused(true)}
            onBlur={() => setFocused(false)}
            onCompositionStart={() => {
              // The draft is told first, so it already knows of the composition when the render
              // that closes the menus comes.
              draft.beginComposition();
              setComposing(true);
            }}
            onCompositionEnd={() => {
              setComposing(false);
              draft.endComposition();
            }}
            onCopy={rememberCopy}
            onCut={rememberCopy}
            onPaste={paste}
            onKeyDown={(event) =>
              handleComposerKey(event, {
                draft,
                menus: [slash, mentions.menu],
                history,
                recallInputs: props.recallInputs,
                suggestion,
                disabled,
                // Reports the kind of paste on the key press, because the later clipboard event
                // does not say which shortcut caused it.
                onPlainPaste: (isPlain) => (isPlainPaste.current = isPlain),
                onSend: send,
              })
            }
          />
          {suggestion !== undefined && (
            <SuggestedReplyHint id={`${menuId}-suggestion`} text={suggestion} shown={text === ''} />
          )}
        </div>
        <InputActionBar
          {...props.offers}
          onInsertSlashCommand={draft.insertCommand}
          loadCustomCommands={surface.chatListCustomCommands}
          slashPickerOpen={props.slashPickerOpen}
          onSlashPickerOpenChange={props.onSlashPickerOpenChange}
          onAttach={() => void attachments.handleAttach()}
          attachDisabled={attachDisabledReason !== undefined || disabled}
          attachDisabledReason={attachDisabledReason}
          attachDisabledSubscriptionProvider={policy.runtimeFileAttachmentProvider}
          isBusy={streaming}
          hasDraft={hasDraft}
          isSendDisabled={isSendBlocked || !hasDraft}
          onSend={send}
          onCancel={props.onCancel}
        />
      </div>
      <InlineSlashMenu {...slash} id={menuId} anchorRef={box} onHover={slash.setActiveIndex} onSelect={slash.accept} />
      <ResourceMentionMenu
        {...mentions.menu}
        id={menuId}
        anchorRef={box}
        onHover={mentions.menu.setActiveIndex}
        onSelect={mentions.menu.accept}
      />
      <McpResourceTemplateDialog
        pending={mentions.pending}
        onCancel={mentions.cancelTemplate}
        onSubmit={mentions.submitTemplate}
      />
    </div>
  );
}

/** The proposed reply answers the main chat, as it stands. */
function useSuggestion(chatGroupId: string, sessionId: string): string | undefined {
  const { text, isDismissed } = useSuggestedReplies();
  const isMain = chatGroupId === MAIN_CHAT_GROUP_ID;
  // Starts with the session of the first render, so mounting alone never resets a suggestion that
  // is already there.
  const shownSession = useRef(sessionId);
  useEffect(() => {
    // A suggestion belongs to the conversation it was made for. Going from session A to B in the
    // main chat drops it; a change in another chat group leaves the shared store alone.
    if (isMain && shownSession.current !== sessionId) suggestedReplies.reset();
    shownSession.current = sessionId;
  }, [isMain, sessionId]);
  // Null becomes undefined here, the one value by which the composer recognizes that there is no
  // suggestion.
  return isMain && !isDismissed && text !== null ? text : undefined;
}

/**
 * The first matching reason wins, so a lasting obstacle is named before a full draft. A hasApiKey
 * of undefined means not known yet and does not block: with images enabled and a full draft the
 * answer is then 'limit'.
 */
function whyNotAttach({ policy, hasApiKey }: ComposerProps, isFull: boolean): AttachDisabledReason | undefined {
  if (policy.runtimePending) return 'runtime-pending';
  if (hasApiKey === false) return 'no-api-key';
  if (!policy.imagesEnabled && !policy.filesEnabled) return 'subscription-unsupported';
  return isFull ? 'limit' : undefined;
}
