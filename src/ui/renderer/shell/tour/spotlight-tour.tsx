/*
 * Draws the current step of the tour as a card beside its anchor, with an outline around the
 * anchor itself. The step number comes from the tour store; the buttons, the step's trigger and
 * Escape write back to the store, which renders the next card or none. The card's position is
 * measured anew on each animation frame, independently of the store. Input and key events are only
 * observed, so the page handles them as usual.
 */
import { Popover } from 'radix-ui';
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import { matchesShortcut, useShortcutLabel } from '../../hooks/shortcut-store.ts';
import type { ShortcutId } from '../../../../shared/shortcuts.ts';
import { aboveWebSurfaces } from '../../hooks/web-surface-guard.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { cn } from '../../kit/class-names.ts';
import { Kbd } from '../../kit/kbd.tsx';
import { floatingLook } from '../../kit/popover.tsx';
import { TEST_IDS } from '../../kit/test-ids.ts';
import { defaultTourScenarios, type TourScenario, type TourStep } from './default-tour-scenarios.ts';
import type { TourStore } from './tour-store.ts';
import { showsChat, usePaneLayout } from '../panes/pane-layout.ts';
import { useWindowService } from '../window-services.ts';

/** The tour is about the chat: while no pane shows one, it waits at its step. */
export default function Tour() {
  const store = useWindowService('tour');
  // The step lives in the store and not in the component, so hiding the card here does not lose
  // it.
  return showsChat(usePaneLayout()) && <SpotlightTour store={store} />;
}

export function SpotlightTour({ store }: { store: TourStore }) {
  const step = useSyncExternalStore(store.subscribe, store.getSnapshot);
  useI18n(); // the scenario's texts follow the language
  if (step === undefined) return null;
  // The key gives each step a fresh card, so the measured place of the previous anchor is not
  // carried into the next one.
  return <TourCard key={step} store={store} scenario={defaultTourScenarios.firstBoot} index={step} />;
}

interface TourCardProps {
  store: TourStore;
  scenario: TourScenario;
  index: number;
}

// The page stays usable around the card: several steps ask the user to try something there.
function TourCard({ store, scenario, index }: TourCardProps) {
  const { t } = useI18n();
  // Relies on the index staying within the scenario: the tour starts at 0, `next` ends it at the
  // last step, and the back button is missing at the first.
  const step = scenario.steps[index]!;
  const last = index === scenario.steps.length - 1;
  // The buttons and the triggers share this function, so the last step counts as completed
  // whichever of them is used.
  const next = () => (last ? store.end('completed') : store.goTo(index + 1));
  const place = useAnchorPlace(step.anchorSelector);
  useTrigger(step, next);
  return (
    <>
      {place && (
        <div
          aria-hidden="true"
          className="pointer-events-none fixed z-70 rounded-card outline-2 outline-offset-4 outline-focus-ring"
          style={{ left: place.x, top: place.y, width: place.width, height: place.height }}
        />
      )}
      <Popover.Root open>
        <Popover.Anchor
          className="pointer-events-none fixed"
          style={
            place
              ? { left: place.x, top: place.y, width: place.width, height: place.height }
              : { left: '50%', top: '50%' }
          }
        />
        <Popover.Portal>
          <Popover.Content
            ref={aboveWebSurfaces}
            data-testid={TEST_IDS.spotlightTourCard}
            aria-label={scenario.title}
            side={place && place.height > innerHeight / 2 ? 'right' : 'top'}
            sideOffset={12}
            collisionPadding={12}
            onOpenAutoFocus={(event) => event.preventDefault()}
            onEscapeKeyDown={() => store.end('dismissed')}
            className={cn(floatingLook, 'z-70! flex w-80 max-w-[calc(100vw-1.5rem)] flex-col gap-2 p-4 shadow-card')}
          >
            <p className="flex items-baseline gap-3 text-read font-semibold">
              <span className="flex-1">{step.title}</span>
              <span className="text-meta font-normal text-muted-foreground tabular-nums">
                {index + 1} / {scenario.steps.length}
              </span>
            </p>
            <p className="text-ui text-pretty">
              {step.body}{' '}
              {step.keyHint?.map((id) => (
                <KeyHint key={id} id={id} />
              ))}
            </p>
            <div className="flex items-center gap-2 pt-1">
              {!last && (
                <Button size="sm" variant="ghost" className="-ml-3" onClick={() => store.end('dismissed')}>
                  {t('defaultTourScenarios.skip')}
                </Button>
              )}
              <span className="flex-1" />
              {index > 0 && (
                <Button size="sm" variant="outline" onClick={() => store.goTo(index - 1)}>
                  {t('defaultTourScenarios.back')}
                </Button>
              )}
              <Button size="sm" onClick={next}>
                {t(last ? 'defaultTourScenarios.done' : 'defaultTourScenarios.next')}
              </Button>
            </div>
          </Popover.Content>
        </Popover.Portal>
      </Popover.Root>
    </>
  );
}

/**
 * Shows nothing when the shortcut has no label.
 */
function KeyHint({ id }: { id: ShortcutId }) {
  const label = useShortcutLabel(id);
  return label && <Kbd>{label}</Kbd>;
}

/**
 * Listens for the action that completes a step. A 'manual' trigger matches neither handler, so
 * such a step moves on only by the card's button.
 */
function useTrigger({ completionTrigger: trigger }: TourStep, onComplete: () => void): void {
  // Effect events see the latest trigger and callback, which lets the listeners below be attached
  // once per card.
  const complete = useEffectEvent(onComplete);
  const onInput = useEffectEvent((event: Event) => {
    // `closest` also accepts an element nested inside the anchor, such as an editable node in the
    // composer. The first input there is enough to complete the step.
    if (trigger.kind === 'input' && (event.target as Element).closest(trigger.selector)) complete();
  });
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // Keys pressed while an input method is composing text do not count.
    if (trigger.kind === 'keypress' && !event.isComposing && matchesShortcut(trigger.shortcutId, event)) complete();
  });
  useEffect(() => {
    const input = (event: Event) => onInput(event);
    const keyDown = (event: KeyboardEvent) => onKeyDown(event);
    // The capture phase hears the event before the elements below the document do, so a handler
    // there that stops propagation cannot hide it from the tour.
    document.addEventListener('input', input, true);
    document.addEventListener('keydown', keyDown, true);
    return () => {
      document.removeEventListener('input', input, true);
      document.removeEventListener('keydown', keyDown, true);
    };
  }, []);
}

// Follows the anchor from frame to frame while the tour is open: it may grow, scroll, move with a panel, or appear late.
function useAnchorPlace(selector: string): DOMRect | undefined {
  const [place, setPlace] = useState<DOMRect>();
  useEffect(() => {
    // Each run stores the id of the frame it requests, so the cleanup cancels the one that is
    // still to come.
    let frame = requestAnimationFrame(function follow() {
      const now = document.querySelector(selector)?.getBoundingClientRect();
      // An element without width, for instance one that is not displayed, counts as absent; the
      // card then goes to the middle of the window.
      const visible = now && now.width > 0 ? now : undefined;
      // Each measurement is a new DOMRect. Keeping the old object while the numbers agree spares a
      // render on every frame.
      setPlace((last) => (samePlace(last, visible) ? last : visible));
      frame = requestAnimationFrame(follow);
    });
    return () => cancelAnimationFrame(frame);
  }, [selector]);
  return place;
}

function samePlace(a: DOMRect | undefined, b: DOMRect | undefined): boolean {
  // With one of them missing, they are the same only if both are.
  if (!a || !b) return a === b;
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
}
