/*
 * Describes the first-boot tour as data: which element each step points at, which shortcuts it
 * hints at and what completes it. The fixed part of the steps is a constant, while titles and
 * bodies are joined to it from the translations whenever `firstBoot` is read.
 */
import { FIRST_BOOT_SCENARIO_ID } from '../../../../contract/types/onboarding.ts';
import { t } from '../../../../i18n/runtime.ts';
import type { ShortcutId } from '../../../../shared/shortcuts.ts';

export type TourTrigger =
  | { kind: 'manual' }
  | { kind: 'input'; selector: string }
  | { kind: 'keypress'; shortcutId: ShortcutId };

/**
 * `anchorSelector` is looked up in the live page, and `keyHint` is only displayed; what moves the
 * tour on is `completionTrigger`.
 */
export interface TourStep {
  anchorSelector: string;
  title: string;
  body: string;
  keyHint?: readonly ShortcutId[];
  completionTrigger: TourTrigger;
}

export interface TourScenario {
  id: string;
  title: string;
  steps: readonly TourStep[];
}

const anchor = (name: string) => `[data-tour-anchor="${name}"]`;

const manual: TourTrigger = { kind: 'manual' };
/**
 * The order matters twice: it is the order of the tour, and the position picks the texts. The
 * entry at index 0 gets `firstBootStep1Title` and `firstBootStep1Body`, so moving or inserting an
 * entry means renumbering the translations.
 */
const firstBootSteps: readonly Pick<TourStep, 'anchorSelector' | 'keyHint' | 'completionTrigger'>[] = [
  {
    anchorSelector: anchor('composer-input'),
    keyHint: ['composer.sendNow'],
    completionTrigger: { kind: 'input', selector: anchor('composer-input') },
  },
  { anchorSelector: anchor('input-action-bar'), completionTrigger: manual },
  {
    anchorSelector: anchor('command-palette-toggle'),
    keyHint: ['app.commandPalette'],
    completionTrigger: { kind: 'keypress', shortcutId: 'app.commandPalette' },
  },
  { anchorSelector: anchor('chat-history'), keyHint: ['app.search'], completionTrigger: manual },
  { anchorSelector: anchor('settings-entry'), completionTrigger: manual },
  { anchorSelector: anchor('model-picker'), completionTrigger: manual },
];

// Built at each reading, so that the texts are in the language of the moment.
export const defaultTourScenarios = {
  get firstBoot(): TourScenario {
    return {
      id: FIRST_BOOT_SCENARIO_ID,
      title: t('defaultTourScenarios.firstBootTitle'),
      steps: firstBootSteps.map((step, index) => ({
        ...step,
        title: t(`defaultTourScenarios.firstBootStep${index + 1}Title`),
        body: t(`defaultTourScenarios.firstBootStep${index + 1}Body`),
      })),
    };
  },
};
