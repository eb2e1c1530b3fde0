/*
 * Asks whether the agent may open a site and passes one answer to onDecide. Both ways of allowing
 * are sent as 'allow-once' and differ in the site choice that goes with them. The first answer
 * disables the buttons, and nothing in the card enables them again, so a new request needs a newly
 * mounted card. Escape denies, unless the request demands an explicit answer.
 */
import { type KeyboardEvent, useState } from 'react';
import type { BrowserSiteChoice } from '../../../shared/permission-vocabulary.ts';
import { toolDisplayName } from '../chat/transcript/tools/tool-names.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { TEST_IDS } from '../kit/test-ids.ts';
import type { ApprovalCardProps } from './tool-approval-panel.tsx';

/** The agent wants to open a site. The answer is for the conversation alone. */
export function BrowserSiteApprovalCard({
  request,
  conversationLabel,
  interactionLocked = false,
  onDecide,
}: ApprovalCardProps) {
  const { t } = useI18n();
  const [isAnswered, setAnswered] = useState(false);
  const { browserSite, requestingAgentTitle, toolName, args } = request;
  const disabled = isAnswered || interactionLocked;
  // Buttons and Escape both pass through here, so a locked or answered card ignores the keyboard
  // as well as the mouse.
  const answer = (give: () => void) => {
    if (disabled) return;
    setAnswered(true);
    give();
  };
  // 'this-site' and 'any-site' travel in the third argument; the second stays undefined because no
  // rule is saved from this card.
  const allow = (browserSiteChoice: BrowserSiteChoice) =>
    answer(() => onDecide('allow-once', undefined, { browserSiteChoice }));
  const deny = () => answer(() => onDecide('deny-once'));
  const onKeyDown = (event: KeyboardEvent) => {
    // During text composition Escape belongs to the input method and must not deny.
    if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    // The event has already been stopped at this point, so a card that needs an explicit answer
    // swallows Escape and nothing behind it reacts.
    if (!request.requireExplicit) deny();
  };
  // Used in the dialog's accessible name; the body shows the full address.
  const origin = originOf(browserSite?.url);
  return (
    <div
      role="dialog"
      tabIndex={-1}
      aria-label={t('toolApprovalDialog.siteTitle', { origin })}
      data-testid="tool-approval-panel"
      data-approval-request-id={request.id}
      data-approval-tool-name={toolName}
      className="min-h-0 outline-none"
      onKeyDown={onKeyDown}
    >
      <div data-testid="browser-site-approval-card" className="flex flex-col gap-3 text-ui">
        <p className="font-mono text-meta wrap-anywhere">{browserSite?.url}</p>
        <p className="text-meta text-muted-foreground">
          {conversationLabel && <span data-testid="approval-conversation">{conversationLabel} · </span>}
          {requestingAgentTitle && `${t('toolApprovalDialog.requestingAgent', { title: requestingAgentTitle })} · `}
          {toolDisplayName(toolName, args, t)}
        </p>
        <p>{t('toolApprovalDialog.siteSessionOnly')}</p>
        <div className="flex flex-wrap items-center gap-2">
          <Button size="sm" variant="outline" data-testid={TEST_IDS.denyButton} disabled={disabled} onClick={deny}>
            {t('toolApprovalDialog.decisionDeny')}
          </Button>
          <span className="ml-auto flex flex-wrap justify-end gap-2">
            <Button size="sm" variant="outline" disabled={disabled} onClick={() => allow('any-site')}>
              {t('toolApprovalDialog.siteAllowAny')}
            </Button>
            <Button
              size="sm"
              data-testid={TEST_IDS.approveButton}
              disabled={disabled}
              onClick={() => allow('this-site')}
            >
              {t('toolApprovalDialog.siteAllow')}
            </Button>
          </span>
        </div>
      </div>
    </div>
  );
}

export function originOf(url: string | undefined): string {
  return url !== undefined && URL.canParse(url) ? new URL(url).origin : '';
}
