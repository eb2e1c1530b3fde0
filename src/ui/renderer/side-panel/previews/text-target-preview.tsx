/*
 * Shows a text of the conversation with a header and a copy button, and asks for the full text
 * when the target is a stub. The text at hand is shown while the request runs. The answer or the
 * error is stored together with the target it was asked for, which is how the render tells whether
 * it still applies.
 */
import { useEffect, useState } from 'react';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import { useI18n } from '../../i18n-provider.tsx';
import type { QorApi } from '../../qor-api.ts';
import { CopyValueButton } from './copy-value-button.tsx';
import { TextPreview } from './file-target-preview.tsx';
import { PreviewTargetHeader } from './preview-target-header.tsx';
import { copyValueOf, type PreviewTarget } from './preview-target.ts';

type Fetched = { target: PreviewTarget } & ({ content: string | undefined } | { error: string });

interface TextTargetPreviewProps {
  api: Pick<QorApi, 'chatGetVerbatimToolResult'>;
  sessionId: string;
  target: PreviewTarget;
}

/** A text of the conversation. Of a long result the transcript keeps a stub alone: the rest is fetched here. */
export function TextTargetPreview({ api, sessionId, target }: TextTargetPreviewProps) {
  const { t } = useI18n();
  // Set only for a stub in a known session. Otherwise the effect returns early and no loading line
  // appears.
  const stubId = target.kind === 'tool-result' && target.isStub && sessionId ? target.toolUseId : '';
  const [fetched, setFetched] = useState<Fetched>();
  useEffect(() => {
    if (!stubId) return undefined;
    // The cleanup clears this, so an answer that arrives after the target changed or the view was
    // closed is dropped.
    let isWanted = true;
    const settle = (result: Fetched) => {
      if (isWanted) setFetched(result);
    };
    api.chatGetVerbatimToolResult(sessionId, stubId).then(
      (answer) => settle({ target, content: answer?.content }),
      (error: unknown) => settle({ target, error: errorMessageOf(error) }),
    );
    return () => {
      isWanted = false;
    };
  }, [api, sessionId, stubId, target]);
  // Compared by identity: on the first render with a new target the old answer is still in the
  // state, and this hides it. A target that is rebuilt with equal content counts as new and is
  // fetched again.
  const current = fetched?.target === target ? fetched : undefined;
  // On an error, or when the answer has no content, the text at hand stays.
  const text = (current && 'content' in current && current.content) || copyValueOf(target);
  return (
    <div className="flex min-h-0 flex-1 flex-col gap-2 p-3">
      <PreviewTargetHeader target={target} />
      {current && 'error' in current && (
        <p role="alert" className="text-ui text-destructive">
          {current.error}
        </p>
      )}
      {stubId && !current && (
        <p role="status" className="text-ui text-muted-foreground">
          {t('chatPreviewRail.loadingFullResult')}
        </p>
      )}
      <div className="flex min-h-0 flex-1 flex-col rounded-control border border-border-subtle">
        <TextPreview descriptor={{ text, filename: target.title }} />
      </div>
      <CopyValueButton value={text} />
    </div>
  );
}
