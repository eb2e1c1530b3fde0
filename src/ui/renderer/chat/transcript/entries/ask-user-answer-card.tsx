/*
 * Shows the user's answers to the agent's questions as a list of labels and values.
 */
import { memo } from 'react';
import type { AskUserAnswerEntry } from '../../../../../shared/transcript-entries.ts';
import { useI18n } from '../../../i18n-provider.tsx';

export const AskUserAnswerCard = memo(function AskUserAnswerCard({ entry }: { entry: AskUserAnswerEntry }) {
  const { t } = useI18n();
  // A dismissed entry changes only the heading; any rows it has are still listed. They are keyed
  // by position, so two rows with the same label do not clash.
  const { dismissed, rows } = entry;
  return (
    <section className="min-w-0 rounded-card border border-border-subtle px-3 py-2 text-ui">
      <h3 className="text-meta text-muted-foreground">
        {dismissed ? t('transcript.answersDismissed') : t('transcript.answers')}
      </h3>
      <dl data-selectable="">
        {rows.map(({ label, value }, index) => (
          <div key={index} className="mt-1 flex flex-wrap gap-x-3">
            <dt className="text-muted-foreground">{label}</dt>
            <dd className="min-w-0 font-medium wrap-anywhere">{value}</dd>
          </div>
        ))}
      </dl>
    </section>
  );
});
