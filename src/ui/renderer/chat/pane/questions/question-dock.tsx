/*
 * Shows the first of the waiting requests and brings the keyboard focus to it without disturbing
 * someone who is writing. The effect tries once for each new request; an observer tries again
 * whenever the surrounding place changes between reachable and not. `moveFocusInto` decides each
 * time whether the focus may move.
 */
import { useEffect, useRef } from 'react';
import { TEST_IDS } from '../../../kit/test-ids.ts';
import { useWindowService } from '../../../shell/window-services.ts';
import type { QuestionDockProps } from '../../slots.ts';
import { AskUserQuestionCard } from './question-card.tsx';

/** The oldest open question of a chat, above its composer. What was said stays readable behind it. */
export function QuestionDock({ requests, onResolved }: QuestionDockProps) {
  const api = useWindowService('api');
  const dock = useRef<HTMLDivElement>(null);
  // The others wait until this one has left `requests`; the next then gets a fresh card through
  // its key.
  const [request] = requests;
  const requestId = request?.id;

  useEffect(() => {
    const place = dock.current?.closest('[data-composer-placement]');
    if (requestId === undefined) return undefined;
    moveFocusInto(dock.current);
    if (!place) return undefined;
    // A request can arrive while its place is inert or hidden, where the first try does nothing.
    // This one follows when the attribute changes.
    const observer = new MutationObserver(() => moveFocusInto(dock.current));
    observer.observe(place, { attributeFilter: ['inert', 'aria-hidden'] });
    return () => observer.disconnect();
  }, [requestId]);

  if (!request) return null;
  return (
    <div ref={dock} data-testid={TEST_IDS.questionOverlay} className="max-h-[min(360px,60cqh)]">
      <AskUserQuestionCard key={request.id} api={api} request={request} onResolved={onResolved} />
    </div>
  );
}

function moveFocusInto(dock: HTMLElement | null): void {
  // Focus that is already inside stays where it is, so a later try does not pull the user away
  // from an answer.
  if (!dock?.checkVisibility() || dock.contains(document.activeElement)) return;
  if (dock.closest('[inert], [aria-hidden="true"]') || isWriting()) return;
  const option = dock.querySelector<HTMLElement>('[role="option"][tabindex="0"]:enabled, [role="option"]:enabled');
  // A question without choices has only its text field to offer.
  (option ?? dock.querySelector('textarea'))?.focus();
}

/** The next key would land on an answer instead of in the text. */
function isWriting(): boolean {
  const field = document.activeElement;
  const isField = field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement;
  // An empty field may lose the focus, one with text may not. An editable element that is no field
  // counts as writing even when empty.
  return isField ? field.value !== '' : (field as HTMLElement | null)?.isContentEditable === true;
}
