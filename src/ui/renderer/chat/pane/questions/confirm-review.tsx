/*
 * Lists the questions of a request with a summary of each drafted answer, as the last look before
 * sending. It keeps no state: a click only reports the index of the question to return to.
 */
import type { AskUserQuestionRequest } from '../../../../../shared/ask-user-question.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Icon } from '../../../kit/icon.tsx';
import { answerSummary, type QuestionDraft, reviewLabel } from './question-answers.ts';

interface ConfirmReviewProps {
  request: AskUserQuestionRequest;
  /**
   * Runs parallel to request.questions. The lookup by index asserts that a draft is there, so a
   * shorter list would pass undefined to answerSummary.
   */
  drafts: readonly QuestionDraft[];
  onJumpTo: (index: number) => void;
}

export function ConfirmReview({ request, drafts, onJumpTo }: ConfirmReviewProps) {
  const { t } = useI18n();
  return (
    <div data-testid="ask-confirm-review" className="flex flex-col gap-2">
      <p className="text-ui text-muted-foreground">{t('askUserQuestionCard.confirmReviewInstruction')}</p>
      {request.questions.map((question, index) => {
        // An empty summary counts as unanswered: the row shows a warning in its place, but can
        // still be clicked to go back and answer.
        const summary = answerSummary(question, drafts[index]!);
        return (
          <button
            key={question.question}
            type="button"
            title={question.question}
            onClick={() => onJumpTo(index)}
            className="flex flex-col gap-0.5 rounded-control border border-border-subtle px-2.5 py-1.5 text-left text-ui hover:bg-accent/60"
          >
            <span className="text-meta text-muted-foreground">{reviewLabel(question)}</span>
            {summary ? (
              <span className="wrap-anywhere">{summary}</span>
            ) : (
              <span className="flex items-center gap-1.5 text-warning">
                <Icon name="warning" />
                {t('askUserQuestionCard.noAnswer')}
              </span>
            )}
          </button>
        );
      })}
    </div>
  );
}
