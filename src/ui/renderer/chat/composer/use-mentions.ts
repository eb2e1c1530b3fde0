/*
 * Runs the "@" mentions of a composer, from the word at the caret to the finished attachment. The
 * word yields a token, which triggers loading the servers' offers and a delayed file search, and
 * both feed the rows of the menu. Choosing a row removes the word from the draft, then attaches a
 * file at once, requests a resource, or keeps a template pending until its values are submitted.
 * Failures on the way to a resource reach the user through onWarning.
 */
import { useEffect, useRef, useState } from 'react';
import type { QorNamespace } from '../../../../bridge/globals.ts';
import type { IpcResult } from '../../../../contract/ipc-result.ts';
import type { McpResourceAttachment } from '../../../../contract/types/mcp.ts';
import type { FileMatch } from '../../../../contract/types/workspace.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import { useI18n } from '../../i18n-provider.tsx';
import type { AttachmentIntake } from './attachment-intake.ts';
import { MAX_ATTACHMENTS } from './composer-attachment.ts';
import type { ComposerDraft } from './composer-draft.ts';
import {
  loadMentionSources,
  type MentionItem,
  mentionItems,
  NO_MENTION_SOURCES,
  type ResourceTemplateTarget,
} from './mention-items.ts';
import { type TriggerMenu, type TriggerToken, triggerTokenAt, useTriggerMenu } from './trigger-menu.ts';

const TYPING_PAUSE_MS = 80;
const page = globalThis as { qor?: Pick<QorNamespace, 'mcp' | 'workspace'> };

export interface MentionNeeds {
  text: string;
  caret: number;
  /**
   * When false there is no token, so the menu stays shut and nothing is loaded or searched.
   */
  enabled: boolean;
  draft: ComposerDraft;
  attachments: Pick<AttachmentIntake, 'attachReference' | 'attachResource'>;
  onWarning: (text: string) => void;
}

export interface Mentions {
  menu: TriggerMenu<MentionItem>;
  /** The template that the user is asked to fill in. */
  pending: ResourceTemplateTarget | undefined;
  cancelTemplate: () => void;
  submitTemplate: (values: Record<string, string>) => void;
}

export function useMentions({ text, caret, enabled, draft, attachments, onWarning }: MentionNeeds): Mentions {
  const { t } = useI18n();
  const [pending, setPending] = useState<ResourceTemplateTarget>();
  const token = enabled ? triggerTokenAt(text, caret, '@') : undefined;
  // Depends on whether there is a word, not on what it says, so the servers are asked once per
  // mention and not on every keystroke.
  const sources = useSources(token !== undefined);
  const files = useFileMatches(token);
  // Files stand first in the list, so the servers' rows wait for them too. Shown earlier, they
  // would be pushed down when the files arrive.
  const items = token && files ? mentionItems(token.query, sources, files, t) : []; // rows never move under a finger

  const explain = (code?: string, message?: string) =>
    formatIpcError(code, message, {
      codeMap: { 'empty-resource': t('composer.resourceEmpty'), 'rate-limited': t('composer.resourceRateLimited') },
      fallbackContext: t('composer.resourceAttachFailed'),
    });

  const attach = async (serverId: string, request: Promise<IpcResult<McpResourceAttachment>> | undefined) => {
    try {
      // Without a bridge the request is undefined, which then counts as a failed answer and gives
      // a warning.
      const answer = await request;
      if (!answer?.ok) {
        onWarning(explain(answer?.error, answer?.message));
        return;
      }
      const { uri, truncated, attachment } = answer;
      // Room was checked when the row was chosen, but the draft may have filled up while the
      // request was under way.
      const isAdded = attachments.attachResource({ serverId, uri, truncated, text: attachment.text });
      if (!isAdded) onWarning(t('clipboardPaste.attachmentLimitReached', { max: MAX_ATTACHMENTS }));
    } catch (error) {
      onWarning(explain(undefined, errorMessageOf(error)));
    }
  };

  const choose = ({ target, unavailableReason }: MentionItem, { start, end }: TriggerToken) => {
    // Refused before the draft is touched, so the typed word stays.
    if (unavailableReason) return;
    // Checked before the word is removed and before a server is asked, so a full draft loses
    // nothing.
    if (draft.room() === 0) {
      onWarning(t('clipboardPaste.attachmentLimitReached', { max: MAX_ATTACHMENTS }));
      return;
    }
    draft.replaceRange(start, end, '');
    if (target.kind === 'file') attachments.attachReference({ path: target.path });
    else if (target.kind === 'template') setPending(target);
    else void attach(target.serverId, page.qor?.mcp.attachResource(target.serverId, target.uri));
  };

  return {
    menu: useTriggerMenu(token, items, choose),
    pending,
    cancelTemplate: () => setPending(undefined),
    submitTemplate: (values) => {
      if (!pending) return;
      const { serverId, uriTemplate } = pending;
      // Closes the dialog before the answer is there. If the request fails, only the warning
      // remains and the values have to be typed again.
      setPending(undefined);
      void attach(serverId, page.qor?.mcp.attachResourceTemplate(serverId, uriTemplate, values));
    },
  };
}

function useSources(isAsked: boolean) {
  const [sources, setSources] = useState(NO_MENTION_SOURCES);
  useEffect(() => {
    if (!isAsked) return undefined;
    // Set to false once the word is gone or the composer unmounts, so an answer that comes late is
    // dropped.
    let isCurrent = true;
    void loadMentionSources().then((loaded) => isCurrent && setSources(loaded));
    return () => {
      isCurrent = false;
    };
  }, [isAsked]);
  return sources;
}

/** Files that match the word, once they are known. The last answer stays until the next one comes. */
function useFileMatches(token: TriggerToken | undefined): readonly FileMatch[] | undefined {
  // The start is kept with the matches to tell which mention they belong to.
  const [found, setFound] = useState<{ start: number; matches: readonly FileMatch[] }>();
  const { start, query } = token ?? {};
  const latest = useRef(0);
  useEffect(() => {
    // Counted up even when the word disappears. Clearing the timer stops only a search that has
    // not begun, while this number outdates one already under way.
    const mine = ++latest.current;
    if (start === undefined || query === undefined) return undefined;
    const search = async () => {
      // A failed search becomes an empty list, not undefined, so the servers' rows can still be
      // shown.
      const answer = await page.qor?.workspace.searchFiles(query).catch(() => undefined);
      if (latest.current === mine) setFound({ start, matches: answer?.ok ? answer.matches : [] });
    };
    const timer = setTimeout(() => void search(), TYPING_PAUSE_MS); // each search walks the project's folders
    return () => clearTimeout(timer);
  }, [start, query]);
  return found?.start === start ? found?.matches : undefined;
}
