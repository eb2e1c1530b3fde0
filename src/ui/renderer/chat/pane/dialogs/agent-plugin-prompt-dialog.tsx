/*
 * Asks for free text to go with a plugin prompt before it is sent. The owner holds the chosen
 * prompt: passing one opens the dialog, and passing undefined removes it. The typed text lives in
 * the inner component until it is handed back together with the prompt.
 */
import { useState } from 'react';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Dialog, DialogContent } from '../../../kit/dialog.tsx';
import { Label, Textarea } from '../../../kit/form.tsx';
import type { PluginPromptOffer } from '../../composer/slash-sources.ts';

const FIELD = 'agent-plugin-prompt-args';
/**
 * The browser applies this limit to what the user types or pastes, in UTF-16 units.
 */
const MAX_CHARS = 8192;

/**
 * The prefix of the id decides which wording is used, here and where the prompt is sent.
 */
export const isExtensionPrompt = ({ id }: Pick<PluginPromptOffer, 'id'>): boolean => id.startsWith('extension:');

interface AgentPluginPromptDialogProps {
  prompt: PluginPromptOffer | undefined;
  onCancel: () => void;
  onSubmit: (prompt: PluginPromptOffer, text: string) => void;
}

export function AgentPluginPromptDialog({ prompt, ...rest }: AgentPluginPromptDialogProps) {
  // The key remounts the dialog for another prompt, so text typed for the previous one is not
  // carried over.
  return prompt ? <OpenDialog key={prompt.id} prompt={prompt} {...rest} /> : null;
}

function OpenDialog({ prompt, onCancel, onSubmit }: AgentPluginPromptDialogProps & { prompt: PluginPromptOffer }) {
  const { t } = useI18n();
  const [text, setText] = useState('');
  const { name, packageName, argumentHint } = prompt;
  const description = isExtensionPrompt(prompt) ? 'extensionArgsDescription' : 'argsDescription';
  // The dialog is always rendered open and does not close itself; both ways out call the owner.
  // Sending with an empty field is allowed.
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onCancel()}>
      <DialogContent
        size="medium"
        data-testid="agent-plugin-prompt-args-dialog"
        title={t('agentPluginPrompt.argsTitle', { name })}
        description={t(`agentPluginPrompt.${description}`, { package: packageName })}
        footer={
          <>
            <Button size="sm" variant="outline" onClick={onCancel}>
              {t('common.cancel')}
            </Button>
            <Button size="sm" onClick={() => onSubmit(prompt, text)}>
              {t('agentPluginPrompt.send')}
            </Button>
          </>
        }
      >
        <Label htmlFor={FIELD}>{t('agentPluginPrompt.argsLabel')}</Label>
        <Textarea
          id={FIELD}
          data-testid={FIELD}
          placeholder={argumentHint}
          maxLength={MAX_CHARS}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
      </DialogContent>
    </Dialog>
  );
}
