/*
 * Plays the short tone of a signal with Web Audio. It wakes the audio context if needed, reads the
 * clock once and schedules all notes against it, each with its own oscillator and gain, so the
 * promise resolves when the notes are planned, not when they have sounded.
 */
import type { AccessibilitySignalId } from './accessibility-signals.ts';

interface Tone {
  wave: OscillatorType;
  peak: number;
  /** `at` and `duration` in seconds. */
  notes: readonly { frequency: number; at: number; duration: number }[];
}

// Told apart by their shape, not by their pitch alone: one step up, a call of three, one step down.
const TONES: Readonly<Record<AccessibilitySignalId, Tone>> = {
  turnFinished: {
    wave: 'sine',
    peak: 0.16,
    notes: [
      { frequency: 523.25, at: 0, duration: 0.14 },
      { frequency: 783.99, at: 0.12, duration: 0.26 },
    ],
  },
  approvalNeeded: {
    wave: 'triangle',
    peak: 0.2,
    notes: [
      { frequency: 659.25, at: 0, duration: 0.1 },
      { frequency: 659.25, at: 0.15, duration: 0.1 },
      { frequency: 880, at: 0.3, duration: 0.24 },
    ],
  },
  turnFailed: {
    wave: 'triangle',
    peak: 0.18,
    notes: [
      { frequency: 392, at: 0, duration: 0.18 },
      { frequency: 261.63, at: 0.16, duration: 0.34 },
    ],
  },
};

/** An exponential fade can come close to silence, but not reach it. */
const FLOOR_GAIN = 0.0001;
/**
 * Must stay below the shortest note, now 0.1 s, or the fade would be due before the rise ends.
 */
const ATTACK_SECONDS = 0.012;
const TAIL_SECONDS = 0.02;

let pageContext: AudioContext | undefined;
/**
 * Made at the first tone and then shared by later ones.
 */
const contextOfPage = () => (pageContext ??= new AudioContext());

export async function playSignalTone(
  signalId: AccessibilitySignalId,
  makeContext: () => AudioContext = contextOfPage,
): Promise<void> {
  const context = makeContext();
  if (context.state !== 'running') await context.resume();
  // resume() can return without the context running; the throw tells the caller that nothing was
  // scheduled.
  if (context.state !== 'running') throw new Error(`accessibility-signal: audio context is ${context.state}`);

  const { wave, peak, notes } = TONES[signalId];
  const start = context.currentTime;
  for (const { frequency, at, duration } of notes) {
    // The second note of turnFinished starts at 0.12 s, peaks at 0.132, is back at the floor at
    // 0.38 and stops at 0.4.
    const from = start + at;
    const oscillator = context.createOscillator();
    const gain = context.createGain();
    oscillator.type = wave;
    oscillator.frequency.setValueAtTime(frequency, from);
    gain.gain.setValueAtTime(FLOOR_GAIN, from);
    gain.gain.linearRampToValueAtTime(peak, from + ATTACK_SECONDS);
    gain.gain.exponentialRampToValueAtTime(FLOOR_GAIN, from + duration);
    oscillator.connect(gain).connect(context.destination);
    oscillator.addEventListener('ended', () => {
      oscillator.disconnect();
      gain.disconnect();
    });
    oscillator.start(from);
    oscillator.stop(from + duration + TAIL_SECONDS);
  }
}
