/*
 * Draws the lines across a transcript that mark a compaction or a conversation picked up from a
 * preamble. A checkpoint's label is looked up by status first, then by trigger, then by a default,
 * so values that neither table lists still get one. The view and branch buttons call handlers
 * taken from context and pass them the checkpoint number. Below the line come the folder of the
 * preserved originals and a folded summary, when the entry has them. Both dividers use Rule for
 * their strokes.
 */
import { memo, use } from 'react';
import type { CheckpointEntry } from '../../../../../shared/transcript-entries.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { TranscriptActionsContext, TranscriptSettingsContext } from '../transcript-context.ts';
import { Markdown } from '../markdown/markdown.tsx';

/**
 * labelKey is a key for t, not finished text, so the tables below can be built once, before a
 * locale is known.
 */
interface Look {
  colour: string;
  labelKey: string;
}

const quiet = 'text-muted-foreground';
/**
 * A status without a row here gives undefined, and CheckpointDivider then goes on to byTrigger.
 */
const byStatus: Record<string, Look> = {
  summarized: { colour: quiet, labelKey: 'checkpointDivider.status.summarized' },
  content_truncated: { colour: quiet, labelKey: 'checkpointDivider.status.content_truncated' },
  reduced_insufficient_forced: {
    colour: 'text-foreground',
    labelKey: 'checkpointDivider.status.reduced_insufficient_forced',
  },
};
/**
 * The type names default because the lookup ends there: without that row, an unlisted trigger
 * would leave look undefined and the drawing would throw.
 */
const byTrigger: Record<string, Look> & { default: Look } = {
  manual: { colour: quiet, labelKey: 'checkpointDivider.trigger.manual' },
  'auto-compact': { colour: quiet, labelKey: 'checkpointDivider.trigger.auto-compact' },
  default: { colour: quiet, labelKey: 'checkpointDivider.trigger.default' },
};

/** Only a summarised state was kept whole, so that it can be looked at and gone on from. */
const keptWhole = new Set([undefined, 'summarized', 'reduced_insufficient_forced']);

export const CheckpointDivider = memo(function CheckpointDivider({ entry }: { entry: CheckpointEntry }) {
  const { t } = useI18n();
  const { removedMessages, compactNum, trigger, compactStatus, summary, truncatedDir } = entry;
  const { isReadOnly } = use(TranscriptSettingsContext);
  const { handleEnterView, handleBranchFrom } = use(TranscriptActionsContext);
  // Status wins over trigger: content_truncated with manual shows the truncated label, no status
  // with manual shows the manual one, and no status with an unlisted trigger shows the default.
  const look = byStatus[compactStatus ?? ''] ?? byTrigger[trigger ?? ''] ?? byTrigger.default;
  // One handler is enough to pass here, and each button checks its own again below. A
  // content_truncated checkpoint gets no buttons, nor does a read-only transcript. The number is
  // tested against undefined rather than for truth, so a checkpoint numbered 0 would keep its
  // buttons.
  const hasActions = (handleEnterView ?? handleBranchFrom) !== undefined && keptWhole.has(compactStatus) && !isReadOnly;
  return (
    <div
      data-testid="checkpoint-divider"
      data-trigger={trigger ?? 'default'}
      data-compact-status={compactStatus ?? 'summarized'}
      data-compact-num={compactNum}
      className="my-2 text-meta text-muted-foreground"
    >
      <div className="flex items-center gap-3">
        <Rule />
        <span className={`min-w-0 text-center text-pretty ${look.colour}`}>
          {t('checkpointDivider.checkpoint')}
          {compactNum !== undefined && ` #${compactNum}`} · {t(look.labelKey)} (
          {t('checkpointDivider.messageCount', { count: removedMessages })})
        </span>
        {hasActions && compactNum !== undefined && (
          <span data-testid="checkpoint-actions" className="flex">
            {handleEnterView && (
              <Button
                size="sm"
                variant="ghost"
                className="h-6! px-2! text-meta!"
                data-testid="ck-btn-view"
                aria-label={t('checkpointDivider.viewAriaLabel', { num: compactNum })}
                onClick={() => handleEnterView(compactNum)}
              >
                {t('checkpointDivider.viewButton')}
              </Button>
            )}
            {handleBranchFrom && (
              <Button
                size="sm"
                variant="ghost"
                className="h-6! px-2! text-meta!"
                data-testid="ck-btn-fork"
                aria-label={t('checkpointDivider.branchAriaLabel', { num: compactNum })}
                onClick={() => handleBranchFrom(compactNum)}
              >
                {t('checkpointDivider.branchButton')}
              </Button>
            )}
          </span>
        )}
        <Rule />
      </div>
      {truncatedDir && (
        <p className="mt-1 text-center wrap-anywhere">
          {t('checkpointDivider.originalPreserved', { dir: truncatedDir })}
        </p>
      )}
      {summary && (
        <details className="mt-1">
          <summary className="mx-auto w-fit rounded-control px-2 py-1 hover:text-foreground">
            {t('checkpointDivider.summary')}
          </summary>
          <Markdown text={summary} className="mt-2 border-l border-border pl-3 text-ui!" />
        </details>
      )}
    </div>
  );
});

/**
 * Both strokes grow alike through flex-1, which centres what stands between them; min-w-4 keeps a
 * piece of each visible beside a long label.
 */
const Rule = () => <span aria-hidden="true" className="h-px min-w-4 flex-1 bg-border-subtle" />;

/** Above a conversation that goes on from a summary of an earlier one. */
export function SessionResumeDivider({ preambleChars }: { preambleChars: number }) {
  const { t } = useI18n();
  return (
    <div data-testid="session-resume-divider" className="flex items-center gap-3 text-meta text-muted-foreground">
      <Rule />
      {t('sessionResumeDivider.resumeLabel', { preambleChars })}
      <Rule />
    </div>
  );
}
