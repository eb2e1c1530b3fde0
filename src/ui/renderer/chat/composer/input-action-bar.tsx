/*
 * Lays out the row of buttons below the text field: the picker and attach button on the left,
 * shortcuts and the send button on the right. It holds no state; the whole props object is passed
 * down, and each button picks what it needs. Two of the buttons derive their label and behaviour
 * from the flags they receive.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { ShortcutsPopover } from './shortcuts-popover.tsx';
import { SlashPickerTrigger, type SlashPickerTriggerProps } from './slash-picker-trigger.tsx';

export type AttachDisabledReason = 'limit' | 'runtime-pending' | 'subscription-unsupported' | 'no-api-key';

export interface AttachButtonProps {
  onAttach: () => void;
  attachDisabled: boolean;
  attachDisabledReason?: AttachDisabledReason | undefined;
  attachDisabledSubscriptionProvider?: string | undefined;
}

export interface SendCancelButtonProps {
  isBusy: boolean;
  hasDraft: boolean;
  isSendDisabled: boolean;
  onSend: () => void;
  onCancel: () => void;
}

export interface InputActionBarProps extends SlashPickerTriggerProps, AttachButtonProps, SendCancelButtonProps {}

export function InputActionBar(props: InputActionBarProps) {
  return (
    <div
      data-testid="input-action-bar"
      data-tour-anchor="input-action-bar"
      className="flex items-center justify-between gap-2 px-2 pb-2"
    >
      <div data-testid="iab-leading" className="flex items-center gap-1">
        <SlashPickerTrigger {...props} />
        <AttachButton {...props} />
      </div>
      <div data-testid="iab-trailing" className="flex items-center gap-1">
        <ShortcutsPopover />
        <SendCancelButton {...props} />
      </div>
    </div>
  );
}

/**
 * Translation keys for each reason. The literal types let the translate function check them, and a
 * new reason without an entry fails to compile where the table is indexed.
 */
const ATTACH_LABELS = {
  limit: 'inputActionBar.attachDisabledLimit',
  'runtime-pending': 'subscriptionProvidersSection.statusChecking',
  'subscription-unsupported': 'app.subscriptionAttachmentUnsupported',
  'no-api-key': 'inputActionBar.attachDisabledNoApiKey',
} as const;

function AttachButton(props: AttachButtonProps) {
  // The default keeps the lookup below defined if the button is disabled without a reason.
  const { onAttach, attachDisabled, attachDisabledReason = 'limit' } = props;
  const { t } = useI18n();
  // An empty name falls back as well, because of the || operator. Labels without a provider
  // placeholder have no use for the value.
  const provider = props.attachDisabledSubscriptionProvider || 'subscription';
  const key = attachDisabled ? ATTACH_LABELS[attachDisabledReason] : 'inputActionBar.attachEnabled';
  // Serves as tooltip and accessible name. The button keeps its pointer events while disabled, so
  // that hovering can still show why.
  const label = t(key, { provider });
  return (
    <Button
      variant="ghost"
      size="icon-xs"
      className="size-8 text-muted-foreground disabled:pointer-events-auto"
      aria-label={label}
      title={label}
      disabled={attachDisabled}
      data-testid="iab-attach-button"
      onClick={onAttach}
    >
      <Icon name="attach" />
    </Button>
  );
}

function SendCancelButton({ isBusy, hasDraft, isSendDisabled, onSend, onCancel }: SendCancelButtonProps) {
  const { t } = useI18n();
  // Stops only while the agent is busy and nothing is written. As soon as there is a draft, the
  // same button sends it, even during an answer.
  const stops = isBusy && !hasDraft;
  const label = t(stops ? 'bottomActionRow.cancelButton' : 'bottomActionRow.sendButton');
  // A stop button ignores isSendDisabled, which is also true for an empty draft: busy with no
  // draft gives an enabled stop button, idle with no draft a disabled send button.
  const isDisabled = !stops && isSendDisabled;
  return (
    <Button
      variant={isDisabled ? 'outline' : 'default'}
      size="icon-xs"
      className="size-8 rounded-full"
      aria-label={label}
      title={label}
      disabled={isDisabled}
      data-testid={stops ? 'composer-cancel-button' : 'composer-send-button'}
      onClick={stops ? onCancel : onSend}
    >
      {stops ? <Icon name="stop" fill="currentColor" className="size-3" /> : <Icon name="arrowUp" />}
    </Button>
  );
}
