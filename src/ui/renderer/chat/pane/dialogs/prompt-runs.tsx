/*
 * Runs prompts picked in the composer and supplies the dialogs that ask for their arguments. Each
 * kind of prompt has its own state, and a value in it means that its dialog is open. An MCP prompt
 * is fetched from its server through the bridge and the returned envelope is sent. A plugin prompt
 * is wrapped here, around the typed text. Refusals by the chat reach the user through the same
 * warning callback.
 */
import { useState } from 'react';
import type { ChatGroupSurface, QorNamespace } from '../../../../../bridge/globals.ts';
import { errorMessageOf } from '../../../../../shared/error-message.ts';
import { formatStagedEnvelope, STAGED_ORIGINS } from '../../../../../shared/staged-origins.ts';
import { formatIpcError } from '../../../format-ipc-error.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import type { McpPromptOffer, PluginPromptOffer } from '../../composer/slash-sources.ts';
import type { ChatController } from '../../state/chat-controller.ts';
import { AgentPluginPromptDialog, isExtensionPrompt } from './agent-plugin-prompt-dialog.tsx';
import { McpPromptArgsDialog } from './mcp-prompt-args-dialog.tsx';

interface PromptRunsNeeds {
  chat: Pick<ChatController, 'send'>;
  surface: Pick<ChatGroupSurface, 'captureUserKeyboardIntent'>;
  onWarning: (text: string) => void;
}

/**
 * Sends prompts that a server or a package wrote. They travel marked as such: neither the model nor the permissions take
 * them for the words of the user.
 */
export function usePromptRuns({ chat, surface, onWarning }: PromptRunsNeeds) {
  const { t } = useI18n();
  const [mcpPrompt, setMcpPrompt] = useState<McpPromptOffer>();
  const [pluginPrompt, setPluginPrompt] = useState<PluginPromptOffer>();

  const runMcp = async ({ serverId, name }: McpPromptOffer, args: Record<string, string>) => {
    // Closes the dialog before the request starts, so the arguments cannot be submitted twice
    // while it is under way.
    setMcpPrompt(undefined);
    const { mcp } = (globalThis as unknown as { qor: Pick<QorNamespace, 'mcp'> }).qor;
    try {
      const answer = await mcp.getPrompt(serverId, name, args);
      // A refusal that comes back as an answer is reported here and nothing is sent; a thrown
      // error goes to the catch below.
      if (!answer.ok) return onWarning(formatIpcError(answer.error, answer.message));
      // No keyboard intent goes along, unlike with a plugin prompt.
      await chat.send(answer.envelope, undefined, {
        inputOrigin: 'mcp-prompt-emitted',
        onRefused: ({ text }) => onWarning(text),
      });
    } catch (error) {
      onWarning(formatIpcError(undefined, errorMessageOf(error)));
    }
  };
  const runPlugin = async (prompt: PluginPromptOffer, text: string) => {
    setPluginPrompt(undefined);
    // Captured before the first await, still within the click that submitted the dialog.
    const intent = surface.captureUserKeyboardIntent();
    const failed = t(isExtensionPrompt(prompt) ? 'agentPluginPrompt.extensionFailed' : 'agentPluginPrompt.failed');
    const input = formatStagedEnvelope(STAGED_ORIGINS['plugin-prompt-emitted'], text, `plugin-prompt:${prompt.id}`);
    await chat.send(input, intent, {
      inputOrigin: 'plugin-prompt-emitted',
      pluginPromptId: prompt.id,
      // The reason is put after a sentence that tells extension prompts from other plugin prompts.
      onRefused: (refusal) => onWarning(`${failed} ${refusal.text}`),
    });
  };

  return {
    // A prompt that declares no arguments skips the dialog and runs at once; a plugin prompt
    // always opens its dialog.
    onRunMcpPrompt: (prompt: McpPromptOffer) =>
      prompt.arguments.length > 0 ? setMcpPrompt(prompt) : void runMcp(prompt, {}),
    onRunPluginPrompt: setPluginPrompt,
    dialogs: (
      <>
        <McpPromptArgsDialog
          prompt={mcpPrompt}
          onCancel={() => setMcpPrompt(undefined)}
          onSubmit={(prompt, args) => void runMcp(prompt, args)}
        />
        <AgentPluginPromptDialog
          prompt={pluginPrompt}
          onCancel={() => setPluginPrompt(undefined)}
          onSubmit={(prompt, text) => void runPlugin(prompt, text)}
        />
      </>
    ),
  };
}
