/*
 * Builds one long synthetic conversation and draws it with the real transcript view, either for
 * tests to look at or to time it. Each drawing goes through `mount`, which makes a React root on
 * the page's single container and returns a synchronous `draw`, so a caller must end one root
 * before it mounts the next. The timed runs do this themselves and return milliseconds. The stage
 * keeps its root open, so `open` has to come before its other calls. Both are put on `globalThis`,
 * where a script from outside the page can call them.
 */
import '../../src/ui/renderer/theme/theme.css';
import { createRef } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { installFakeHost } from '../fake-host.ts';
import { applyAppearance } from '../../src/shared/appearance/apply-appearance.ts';
import { DEFAULT_APPEARANCE } from '../../src/shared/appearance.ts';
import { installModelCatalog } from '../../src/shared/models/catalog.ts';
import type { AssistantEntry, TranscriptEntries, TranscriptEntry } from '../../src/shared/transcript-entries.ts';
import { Transcript } from '../../src/ui/renderer/chat/transcript/transcript.tsx';
import type { TranscriptHandle } from '../../src/ui/renderer/chat/transcript/transcript-props.ts';
import { TranscriptViewport } from '../../src/ui/renderer/chat/transcript/transcript-viewport.tsx';

// A conversation of 5,000 entries: on `stage` for the tests, and under the clock of `measures` for the bench, in
// milliseconds.
installFakeHost();
applyAppearance(DEFAULT_APPEARANCE, document);
installModelCatalog({ schemaVersion: 1, providers: {} } as never);
const container = document.getElementById('root')!;

/**
 * A turn has 8 entries, and 625 × 8 gives the 5,000.
 */
const TURNS = 625;
/**
 * Tied to the text in `timeUpdates`: 400 updates of 5 characters use up its 2,000 characters
 * exactly. With more updates the last ones would draw an unchanged answer.
 */
const UPDATES = 400;
/**
 * 100 characters with the closing space, so repeats are easy to count.
 */
const prose = 'Both panes ask for the same key in the same tick, and the second request never joins the **queue**. ';

function turnOf(index: number): TranscriptEntry[] {
  const tool = (name: string, at: number) => ({
    ...{ toolUseId: `${index}-${at}`, name, displayOrder: at, status: 'done', durationMs: 120 },
    ...{ input: { path: `src/session/lock-${at}.ts` }, result: 'x'.repeat(400) },
  });
  // A group takes two tool numbers, `at` and `at + 1`, so the groups of a turn start at 0 and 2
  // and their tool ids do not meet.
  const group = (at: number): TranscriptEntry => ({
    ...{ kind: 'tool_group', groupId: `${at}`, groupIds: [`${at}`], status: 'done' },
    tools: [tool('read_file', at), tool('grep_files', at + 1)] as never,
  });
  return [
    { kind: 'user', text: `Question ${index}: why does the lock time out?`, messageId: `u${index}`, createdAt: index },
    { kind: 'reasoning', text: prose.repeat(3), streaming: false, durationMs: 3000 },
    group(0),
    { kind: 'assistant', text: prose, streaming: false, phase: 'work' },
    group(2),
    { kind: 'reasoning', text: prose, streaming: false },
    {
      kind: 'assistant',
      text: `${prose.repeat(5)}\n\n- one\n- two\n\n\`\`\`ts\nawait acquire(key);\n\`\`\`\n`,
      streaming: false,
      phase: 'final',
    },
    {
      kind: 'turn_summary',
      turnDurationMs: 9000,
      toolCount: 4,
      cumulativeToolMs: 1,
      tokensIn: 1,
      freshInputTokens: 1,
      tokensOut: 1,
    },
  ];
}

const conversation: TranscriptEntries = Array.from({ length: TURNS }, (_, index) => turnOf(index)).flat();

function mount() {
  const root = createRoot(container);
  const handle = createRef<TranscriptHandle>();
  // `flushSync` makes React render and commit before `draw` returns. Without it the work would be
  // scheduled for later and the clock around `draw` would miss it.
  const draw = (entries: TranscriptEntries, streaming: boolean) =>
    flushSync(() =>
      root.render(
        <div className="flex h-full">
          <TranscriptViewport>
            <Transcript ref={handle} entries={entries} streaming={streaming} currentSessionId="bench" />
          </TranscriptViewport>
        </div>,
      ),
    );
  return { draw, handle, end: () => root.unmount() };
}

/**
 * Sorts a copy and takes the upper middle: of 7 times, the fourth.
 */
const median = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1]!;

function time(work: () => void): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

const answerOf = (text: string): AssistantEntry => ({ kind: 'assistant', text, streaming: true });

/** The mean: one update is shorter than the clock's step. */
async function timeUpdates(update: (text: string) => void): Promise<number> {
  const answer = prose.repeat(20);
  let total = 0;
  for (let count = 1; count <= UPDATES; count += 1) {
    // Each update draws a longer start of the same answer, from 5 characters up to 2,000.
    total += time(() => update(answer.slice(0, count * 5)));
    // Lets the browser paint after every eighth update. The wait is outside `time`, so it does not
    // count.
    if (count % 8 === 0) await nextFrame();
  }
  return total / UPDATES;
}

const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));

/** What the main thread does from the start of a frame until it is free again: script, layout and painting. */
async function timeFrame(work: () => void): Promise<number> {
  // Starts the clock inside a frame, before the browser does that frame's layout and painting.
  await nextFrame();
  const start = performance.now();
  work();
  // The message is a task of its own, so it can arrive only once the main thread is done with the
  // current work. A timer could add a delay of its own.
  const { port1, port2 } = new MessageChannel();
  const idle = new Promise((resolve) => (port1.onmessage = resolve));
  port2.postMessage(null);
  await idle;
  return performance.now() - start;
}

/**
 * The index goes into each kind of block, so no two sections are equal. In section 3 the row of
 * pane 2 reads 6 ms.
 */
const section = (index: number) => `## Step ${index}

${prose}See \`lock.ts\` and [the docs](https://example.com/${index}). It costs $O(n^2)$ for \\(n\\) panes.

\`\`\`ts
export function acquire(key: string, { signal }: Options): Promise<Lock> {
  return new Promise((resolve) => queue.get(key)?.push(resolve)); // ${index}
}
\`\`\`

| Pane | Wait | Note |
|---|---|---|
${Array.from({ length: 8 }, (_, row) => `| pane ${row} | ${row * index} ms | joins the queue |`).join('\n')}

\`\`\`mermaid
graph LR; A${index} --> B; B --> C
\`\`\`

$$
\\int_0^1 x^{${index}} dx = \\frac{1}{${index} + 1}
$$

`;

async function streamLongAnswer(): Promise<number[]> {
  const page = mount();
  const before: TranscriptEntries = [...conversation, { kind: 'user', text: 'Explain it all.' }];
  const answer = Array.from({ length: 60 }, (_, index) => section(index))
    .join('')
    .slice(0, 40_000);
  page.draw(before, true);
  await nextFrame();
  const times: number[] = [];
  // Cuts the answer every 100 characters wherever that falls, so code fences, tables and formulas
  // are also drawn half open. That makes 400 frames, and the finished answer below adds one more.
  for (let length = 100; length <= answer.length; length += 100) {
    times.push(await timeFrame(() => page.draw([...before, answerOf(answer.slice(0, length))], true)));
  }
  const whole: AssistantEntry = { kind: 'assistant', text: answer, streaming: false, phase: 'final' };
  times.push(await timeFrame(() => page.draw([...before, whole], false)));
  page.end();
  return times;
}

const measures = {
  openConversation() {
    // Each of the seven runs mounts from nothing, and the unmounting stays outside the clock.
    const times = Array.from({ length: 7 }, () => {
      const page = mount();
      const took = time(() => page.draw(conversation, false));
      page.end();
      return took;
    });
    return median(times);
  },

  async streamedUpdate() {
    const page = mount();
    // Drawn once before the timing. Later updates pass the same entry objects in a new array, and
    // only the last entry is new.
    const before: TranscriptEntries = [...conversation, { kind: 'user', text: 'And now?' }];
    page.draw(before, true);
    const took = await timeUpdates((text) => page.draw([...before, answerOf(text)], true));
    page.end();
    return took;
  },

  /**
   * The longest frame while an answer of 40,000 characters streams into a long conversation. The answer streams three
   * times, and each frame counts as its shortest: what another program took of the machine is no cost of ours.
   */
  async longestFrame() {
    const runs = [await streamLongAnswer(), await streamLongAnswer(), await streamLongAnswer()];
    // Frames are matched by position, which works because each run draws the same lengths. A frame
    // that took 12, 30 and 11 ms counts as 11, and the largest of these is the result.
    return Math.max(...runs[0]!.map((_, frame) => Math.min(...runs.map((times) => times[frame]!))));
  },
};

let shown: ReturnType<typeof mount> | undefined;
const running = { kind: 'user', text: 'And now?' } as const;
/**
 * The reasoning and the first tool group of a turn one past the last, so their tool ids are not in
 * the conversation yet.
 */
const steps = turnOf(TURNS).slice(1, 3);

export const stage = {
  open: () => (shown = mount()).draw(conversation, false),
  /** A turn that runs: two steps, and an answer of so many sentences. */
  stream: (sentences: number) =>
    shown!.draw([...conversation, running, ...steps, answerOf(prose.repeat(sentences))], true),
  // Puts the finished answer where the streamed one stood. Give it the same number of sentences as
  // the last `stream` to keep the text unchanged.
  finish(sentences: number) {
    const answer = { ...answerOf(prose.repeat(sentences)), streaming: false, phase: 'final' } as const;
    shown!.draw([...conversation, running, ...steps, answer], false);
  },
  // User messages of the conversation have the ids `u0` to `u624`.
  reveal: (messageId: string) => shown!.handle.current!.revealMessage(messageId),
};

Object.assign(globalThis, { measures, stage });
