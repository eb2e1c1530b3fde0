/*
 * Shows one memory document as Markdown and lets the user edit its raw text. The draft decides the
 * mode: while it exists, the text area and the Save and Cancel buttons are shown. Saving sends the
 * draft together with the document it was begun from; success drops the draft and tells the
 * parent, failure keeps it and shows an error.
 */
import { useState } from 'react';
import { Markdown } from '../chat/transcript/markdown/markdown.tsx';
import { formatIpcError } from '../format-ipc-error.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { EmptyState } from '../kit/empty-state.tsx';
import { Textarea } from '../kit/form.tsx';
import type { QorApi } from '../qor-api.ts';
import { type MemoryDocument, saveMemoryDocument } from './memory-documents.ts';

interface MemoryDocumentViewProps {
  api: QorApi;
  document: MemoryDocument;
  /**
   * Called after a successful save. The view goes on showing the `document` prop, so the parent
   * has to pass the new text in.
   */
  onSaved: () => void;
}

/** A document that every conversation begins with. The user may write in it. */
export function MemoryDocumentView({ api, document, onSaved }: MemoryDocumentViewProps) {
  const { t } = useI18n();
  /** The document as it was when the user began, and what they have made of it. */
  const [draft, setDraft] = useState<{ of: MemoryDocument; text: string }>();
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState<string>();

  const save = async () => {
    // Narrows the type as well: below this line there is a draft to send.
    if (!draft) return;
    setSaving(true);
    setError(undefined);
    // `draft.of` is used and not `document`, because the prop may have been renewed while the user
    // was writing. The save has to compare with the text they started from. A rejected call
    // becomes undefined and is reported as 'write-failed'.
    const answer = await saveMemoryDocument(api, draft.of, draft.text).catch(() => undefined);
    setSaving(false);
    // The draft stays on failure, so nothing the user typed is lost and they can save again.
    if (!answer?.ok) {
      setError(
        answer?.error === 'changed'
          ? t('memorySearchPanel.documentChanged')
          : formatIpcError(answer?.error ?? 'write-failed', answer?.message),
      );
      return;
    }
    setDraft(undefined);
    onSaved();
  };

  // The text area and both buttons are locked while saving, so the draft cannot change or vanish
  // under the running call. A document of nothing but white space counts as empty.
  return (
    <article aria-label={t(document.titleKey)} className="flex min-h-full flex-col gap-3 p-4">
      <header className="flex items-center gap-2">
        <h3 className="min-w-0 flex-1 truncate text-read font-semibold">{t(document.titleKey)}</h3>
        {draft ? (
          <>
            <Button size="sm" variant="outline" disabled={saving} onClick={() => setDraft(undefined)}>
              {t('memorySearchPanel.cancel')}
            </Button>
            <Button size="sm" disabled={saving} onClick={() => void save()}>
              {t('memorySearchPanel.save')}
            </Button>
          </>
        ) : (
          <Button size="sm" variant="outline" onClick={() => setDraft({ of: document, text: document.content })}>
            {t('memorySearchPanel.edit')}
          </Button>
        )}
      </header>
      <p className="text-meta text-muted-foreground">{t(`${document.titleKey}Hint`)}</p>
      {error && (
        <p role="alert" className="text-ui text-destructive">
          {error}
        </p>
      )}
      {draft ? (
        <Textarea
          autoFocus
          aria-label={t(document.titleKey)}
          className="min-h-80! flex-1 font-mono"
          value={draft.text}
          disabled={saving}
          onChange={({ target }) => setDraft({ ...draft, text: target.value })}
        />
      ) : document.content.trim() ? (
        <Markdown text={document.content} />
      ) : (
        <EmptyState className="px-0!" title={t('memorySearchPanel.documentEmpty')} />
      )}
    </article>
  );
}
