/*
 * Keeps the current step and one draft per question, shows the question or the review that belongs
 * to the step, and sends all answers in one response. Steps run from 0 to the number of questions,
 * the last one being the review when there are several. `QuestionBody` reports drafts and when it
 * is done; `advance` then goes a step on or sends. `useResponse` does the sending and holds the
 * state of the request. Steps and drafts are set up on mounting only, so each request needs a card
 * with its own key.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { AskUserQuestionResponse } from '../../../../../contract/types/agents.ts';
import type { AskUserQuestionRequest } from '../../../../../shared/ask-user-question.ts';
import { formatIpcError } from '../../../format-ipc-error.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { invokeErrorMessage } from '../../../kit/bridge-errors.ts';
import { Button } from '../../../kit/button.tsx';
import { Icon } from '../../../kit/icon.tsx';
import type { QorApi } from '../../../qor-api.ts';
import { ConfirmReview } from './confirm-review.tsx';
import { KeyboardHint } from './keyboard-hint.tsx';
import { answerOf, isAnswered, type QuestionDraft } from './question-answers.ts';
import { QuestionBody, type QuestionBodyHandle } from './question-body.tsx';

interface AskUserQuestionCardProps {
  /**
   * One call is all the card needs, so an object with just that method will do, as in the tests.
   */
  api: Pick<QorApi, 'respondAskUserQuestion'>;
  request: AskUserQuestionRequest;
  /**
   * Called after an accepted answer, after an accepted skip and when the request is no longer
   * known.
   */
  onResolved: (requestId: string) => void;
}

/** Leads through the questions of one request; several are looked over before they are sent. */
export function AskUserQuestionCard({ api, request, onResolved }: AskUserQuestionCardProps) {
  const { t } = useI18n();
  const { id, questions } = request;
  const [step, setStep] = useState(0);
  // Drafts match the questions by index. They are replaced with `with`, which copies the array, so
  // React sees a new value and the other drafts stay as they are.
  const [drafts, setDrafts] = useState<readonly QuestionDraft[]>(() => questions.map(() => ({})));
  const { isSending, problem, respond } = useResponse(api, onResolved);
  const card = useRef<HTMLElement>(null);
  const body = useRef<QuestionBodyHandle>(null);
  const primary = useRef<HTMLButtonElement>(null);
  // A ref, because it only carries a note from `goTo` to the effect and needs no render of its
  // own.
  const takesFocus = useRef(false);

  const isSeveral = questions.length > 1;
  const isReview = isSeveral && step === questions.length;
  // Undefined on the review step, which is what switches the body to `ConfirmReview`.
  const item = questions[step];
  // One answered question is enough. With only the first of three answered, the other two go out
  // as {} in their places. The drafts are a parameter so that ones not yet in the state can be
  // judged.
  const hasAnswers = (given: readonly QuestionDraft[]) =>
    questions.some((one, index) => isAnswered(one, given[index]!));

  const goTo = (next: number) => {
    // Has to be read before the step changes: the focused option is then removed and the focus is
    // lost with it. If the user is busy outside the card, the focus stays there.
    takesFocus.current = card.current?.contains(document.activeElement) ?? false;
    // Kept within the steps, so the left arrow on the first question and the right arrow on the
    // review do nothing.
    setStep(Math.min(Math.max(next, 0), questions.length));
  };
  useEffect(() => {
    if (!takesFocus.current) return;
    takesFocus.current = false;
    // Runs after the new step is drawn, when its handle is in place. The review has no body and a
    // question may have no slots; the main button gets the focus then.
    if (!body.current?.focusFirstAnswer()) primary.current?.focus();
  }, [step]);

  const send = (given: readonly QuestionDraft[]) => {
    // Enter in an empty text field also gets here, so the check cannot be left to the disabled
    // button alone.
    if (hasAnswers(given))
      respond({ requestId: id, answers: questions.map((one, index) => answerOf(one, given[index]!)) });
  };
  // Takes the drafts as a parameter because a choice made with Enter is not in `drafts` before the
  // next render.
  const advance = (given: readonly QuestionDraft[]) => (isSeveral && !isReview ? goTo(step + 1) : send(given));

  const onKeyDown = (event: KeyboardEvent) => {
    // Keys that the question has handled are left alone, and in a text field the left and right
    // arrows must move the caret.
    if (event.defaultPrevented || event.target instanceof HTMLTextAreaElement) return;
    if (event.key === 'ArrowLeft' && isSeveral) goTo(step - 1);
    else if (event.key === 'ArrowRight' && isSeveral) goTo(step + 1);
    else if (event.key === 'ArrowDown') body.current?.arrowNav(1);
    else if (event.key === 'ArrowUp') body.current?.arrowNav(-1);
    else return;
    // Keeps the arrows that were used here from scrolling the page as well.
    event.preventDefault();
  };

  return (
    <section
      ref={card}
      aria-label={t('askUserQuestionCard.cardAriaLabel')}
      onKeyDown={onKeyDown}
      className="flex max-h-[inherit] flex-col gap-3 rounded-card border border-border-strong bg-popover px-4 py-3.5 text-popover-foreground shadow-card"
    >
      <header className="flex items-center gap-2">
        <Icon name="help" className="size-[1.15rem]! text-warning" />
        <h3 className="flex-1 text-read font-semibold">
          {t(isReview ? 'askUserQuestionCard.reviewStep' : 'askUserQuestionCard.cardTitle')}
        </h3>
        {isSeveral && !isReview && (
          <span className="text-meta text-muted-foreground tabular-nums">{`${step + 1} / ${questions.length}`}</span>
        )}
      </header>
      <div className="-m-1 min-h-0 overflow-y-auto p-1">
        {item ? (
          <QuestionBody
            key={step}
            ref={body}
            item={item}
            draft={drafts[step]!}
            disabled={isSending}
            onChange={(draft) => setDrafts(drafts.with(step, draft))}
            onAdvance={(draft) => advance(drafts.with(step, draft))}
          />
        ) : (
          <ConfirmReview request={request} drafts={drafts} onJumpTo={goTo} />
        )}
      </div>
      {problem && (
        <p role="alert" className="flex items-center gap-2 text-ui">
          <Icon name="failed" className="text-destructive" />
          {problem}
        </p>
      )}
      <footer className="flex flex-wrap items-center gap-2">
        <Button
          size="sm"
          variant="outline"
          disabled={isSending}
          onClick={() => respond({ requestId: id, dismissed: true })}
        >
          {t('askUserQuestionCard.skipButton')}
        </Button>
        <KeyboardHint
          hasAnswerNavigation={item !== undefined && item.choices.length + (item.allowFreeText ? 1 : 0) > 1}
          isMulti={isSeveral}
          onConfirmStep={isReview}
        />
        <span className="ml-auto flex gap-2">
          {step > 0 && (
            <Button size="sm" variant="outline" disabled={isSending} onClick={() => goTo(step - 1)}>
              {t('askUserQuestionCard.prevButton')}
            </Button>
          )}
          <Button
            ref={primary}
            size="sm"
            disabled={isSending || ((isReview || !isSeveral) && !hasAnswers(drafts))}
            onClick={() => advance(drafts)}
          >
            {t(isSeveral && !isReview ? 'askUserQuestionCard.nextButton' : 'askUserQuestionCard.sendButton')}
          </Button>
        </span>
      </footer>
    </section>
  );
}

/** The answers stay in the card until they have arrived. */
function useResponse(api: AskUserQuestionCardProps['api'], onResolved: (requestId: string) => void) {
  const [isSending, setIsSending] = useState(false);
  const [problem, setProblem] = useState<string>();
  const send = async (response: AskUserQuestionResponse) => {
    // Disables the options, the text field and the buttons while the response is on its way.
    setIsSending(true);
    // A new attempt takes away the message of the last one.
    setProblem(undefined);
    try {
      const answer = await api.respondAskUserQuestion(response);
      // An unknown request has ended meanwhile: nobody waits for the answer.
      if (answer.ok || answer.error === 'invalid-request-id') return onResolved(response.requestId);
      // A refusal arrives as an answer, a failed call as an exception. Both end as a message in
      // the card, with the drafts untouched.
      setProblem(formatIpcError(answer.error, answer.message));
    } catch (error) {
      setProblem(formatIpcError(undefined, invokeErrorMessage(error)));
    }
    // Reached only after a failure. On success the return above leaves `isSending` true, so
    // nothing can be sent twice before the parent removes the card.
    setIsSending(false);
  };
  // `send` turns a failed call into `problem`, so callers need not wait for the promise.
  return { isSending, problem, respond: (response: AskUserQuestionResponse) => void send(response) };
}
