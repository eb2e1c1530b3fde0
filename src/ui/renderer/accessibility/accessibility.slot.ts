/*
 * Makes the window's accessibility signals from the start settings, connects them to the tone
 * player and the document's focus, and keeps their modes in step with later settings.
 */
import { defineSlots } from '../shell/slot-lists.ts';
import { AccessibilitySignals, signalModesOf } from './accessibility-signals.ts';
import { playSignalTone } from './signal-tones.ts';

declare module '../shell/window-services.ts' {
  interface WindowServices {
    accessibilitySignals: AccessibilitySignals;
  }
}

export default defineSlots({
  services: [
    {
      key: 'accessibility-signals',
      order: 1,
      create: ({ api, startSettings }) => {
        const accessibilitySignals = new AccessibilitySignals(
          { play: (signalId) => playSignalTone(signalId), isWindowFocused: () => document.hasFocus() },
          signalModesOf(startSettings),
        );
        // Only the modes change, so events already counted stay counted.
        api.onSettingsUpdated((settings) => accessibilitySignals.setModes(signalModesOf(settings)));
        return { accessibilitySignals };
      },
    },
  ],
});
