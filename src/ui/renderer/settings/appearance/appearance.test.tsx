import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { DEFAULT_APPEARANCE, DEFAULT_TERMINAL_FONT } from '../../../../shared/appearance.ts';
import { renderPage } from '../settings.fixture.tsx';
import { FontStackInput } from './font-stack-input.tsx';
import { GlassTintSection } from './glass-tint-section.tsx';
import { type FontsApi, installedFonts, loadInstalledFonts } from './installed-fonts.ts';
import { TerminalFontEditor } from './terminal-font-editor.ts';
import { TerminalFontSection } from './terminal-font-section.tsx';

afterEach(cleanup);

/**
 * Picks the terminal font out of each saved patch, so that the whole run of saves can be compared
 * at once.
 */
const fontsOf = (saved: readonly { appearance?: object }[]) =>
  saved.map(({ appearance }) => (appearance as { terminalFont: typeof DEFAULT_TERMINAL_FONT }).terminalFont);

test('the font of code changes in steps, within its bounds', async () => {
  // Starts one step below the upper bound: 31 becomes 32, and then the button must be disabled.
  const terminalFont = { ...DEFAULT_TERMINAL_FONT, size: 31, lineHeight: 1.2 };
  const { saved } = await renderPage(TerminalFontSection, { settings: { appearance: { terminalFont } } });
  const press = async (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })));
  await press('Size +');
  assert.equal(screen.getByRole<HTMLButtonElement>('button', { name: 'Size +' }).disabled, true);
  await press('Line height +');
  await act(async () => fireEvent.click(screen.getByRole('radio', { name: 'Fira Code' })));
  // Each save carries the whole font with the earlier steps in it, and choosing a family leaves
  // size and line height alone.
  assert.deepEqual(fontsOf(saved), [
    { ...terminalFont, size: 32 },
    { ...terminalFont, size: 32, lineHeight: 1.3 },
    { family: '"Fira Code", monospace', size: 32, lineHeight: 1.3 },
  ]);
});

test('quick steps build on each other; only the outcome of the last one counts', async () => {
  // The answers are held back so that both steps are on their way at the same time.
  const answers: ReturnType<typeof Promise.withResolvers<any>>[] = [];
  const sizes: number[] = [];
  const api = {
    updateSettings: (patch: any) => {
      sizes.push(patch.appearance.terminalFont.size);
      answers.push(Promise.withResolvers());
      return answers.at(-1)!.promise;
    },
  };
  const editor = new TerminalFontEditor(api, DEFAULT_TERMINAL_FONT, () => {});
  // Neither step is awaited here. The second must go out while the first is still open.
  const steps = [13, 14].map((size) => editor.change({ size }));
  editor.follow({ ...DEFAULT_TERMINAL_FONT, size: 13 }); // the news of the first step
  const shown = () => [editor.getSnapshot().font.size, editor.getSnapshot().failed];
  assert.deepEqual(
    [sizes, shown()],
    [
      [13, 14],
      [14, false],
    ],
  );
  // The first step fails after a newer one was made, so neither the shown size nor the failed mark
  // may change.
  answers[0]!.reject(new Error('disk'));
  await steps[0];
  assert.deepEqual(shown(), [14, false]);
  // The last step is refused, so the editor falls back to 13, the size it was last told to follow,
  // and marks the failure.
  answers[1]!.resolve({ ok: false, error: 'disk' });
  await steps[1];
  assert.deepEqual(shown(), [13, true]);
});

test('a font that cannot be used stays marked and is not handed on; Escape takes it back', () => {
  const committed: string[] = [];
  render(<FontStackInput value="Inter" label="Font" onCommit={(family) => committed.push(family)} />);
  const input = screen.getByLabelText<HTMLInputElement>('Font');
  // Focus comes first because it clears the mark that an earlier Escape has left.
  const type = (value: string, key: string) => {
    fireEvent.focus(input);
    fireEvent.change(input, { target: { value } });
    fireEvent.keyDown(input, { key });
    return [input.value, input.getAttribute('aria-invalid')];
  };
  assert.deepEqual(type('a; color: red', 'Enter'), ['a; color: red', 'true']);
  assert.deepEqual(type('a; color: red', 'Escape'), ['Inter', 'false']);
  // 'Inter ' equals the current value once trimmed, so nothing is handed on. The empty text
  // differs from it and is allowed, which leaves one entry in the list.
  type('Inter ', 'Enter');
  type('', 'Enter');
  assert.deepEqual(committed, ['']);
});

test('the tint of glass is there where the window can shine through, and is saved when the hand lets go', async () => {
  // Answers that reduced transparency is not wanted, so that only the marks on the document
  // decide.
  globalThis.matchMedia = (() => ({ matches: false, addEventListener() {}, removeEventListener() {} })) as never;
  const shown: unknown[] = [];
  const theme = { setAppearance: ({ glassTint }: typeof DEFAULT_APPEARANCE) => shown.push(glassTint) };
  const open = () => renderPage(GlassTintSection, { services: { theme: theme as never } });
  await open();
  assert.equal(screen.queryByRole('slider'), null);
  // The section reads those marks while it draws, so it is taken down and drawn again after each
  // change.
  cleanup();
  document.documentElement.dataset.glassCapable = '';
  await open();
  assert.equal(screen.getByRole<HTMLInputElement>('slider').disabled, true);
  cleanup();
  document.documentElement.dataset.glass = '';
  const { saved } = await open();
  const slider = screen.getByRole<HTMLInputElement>('slider');
  // Letting go without having moved must save nothing.
  await act(async () => fireEvent.pointerUp(slider));
  for (const value of ['50', '60']) fireEvent.change(slider, { target: { value } });
  await act(async () => fireEvent.pointerUp(slider));
  await act(async () => fireEvent.blur(slider));
  // Both moves reach the theme at once, but only 60 is saved, and the later blur adds no second
  // save.
  assert.deepEqual([shown, saved], [[50, 60], [{ appearance: { glassTint: 60 } }]]);
});

test('installed fonts are declared by rules of their own, whatever a package says', async () => {
  const token = `t${'0'.repeat(32)}`;
  const face = (url: string, weight = '400') => ({ url, format: 'woff2', weight, style: 'normal' });
  // Of the four faces two remain. The foreign address and the path under skill are dropped, while
  // the face with the odd weight keeps its rule and loses only that weight.
  const fonts = [
    {
      ...{ name: 'inter', family: 'Inter', stack: 'qor-font-inter' },
      faces: [
        face(`qor-content://${token}/font/inter/a.woff2`),
        face(`qor-content://${token}/font/inter/b.woff2`, '400; } body { display: none'),
        face('https://elsewhere.test/a.woff2'),
        face(`qor-content://${token}/skill/inter/a.woff2`),
      ],
    },
  ];
  let reload!: () => void;
  // Taken in order: the first load, a refused reload, then a reload with no fonts left.
  const answers = [{ ok: true, content: { fonts } }, { ok: false }, { ok: true, content: { fonts: [] } }];
  const asked: unknown[] = [];
  const api = {
    installedContent: { installed: async () => (asked.push(1), answers.shift()) },
    onPersonaPromptsUpdated: (handler: () => void) => (reload = handler),
  } as unknown as FontsApi;
  // Without a bridge nothing is loaded, and this call must not use up the one load of the window.
  await loadInstalledFonts({});
  // Both calls share one request, so asked holds a single entry.
  await Promise.all([loadInstalledFonts(api), loadInstalledFonts(api)]);
  const rules = () => document.getElementById('qor-installed-fonts')!.textContent;
  // Splitting an empty text still gives one empty line, which the filter takes out so that the
  // count can be 0.
  const count = () => rules().split('\n').filter(Boolean).length;
  assert.deepEqual([asked.length, count(), installedFonts().length], [1, 2, 1]);
  assert.doesNotMatch(rules(), /body|elsewhere/);
  // The refused answer leaves the two earlier rules in place.
  reload();
  await new Promise(setImmediate);
  assert.equal(count(), 2);
  reload();
  await new Promise(setImmediate);
  assert.equal(count(), 0);
});
