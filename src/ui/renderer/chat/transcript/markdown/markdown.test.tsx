/*
 * Draws Markdown in a test DOM and checks what a reader would get: no active elements, links that
 * go through the host, the same result for streamed and whole text, and code that can be copied
 * and is coloured late. The last test feeds a handmade tree to highlightedToViews directly. The
 * DOM is emptied after each test, because the queries by test id search the whole document.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { renderToStaticMarkup } from 'react-dom/server';
import { CHANNELS } from '../../../../../contract/app-contract.ts';
import { installFakeHost } from '../../../../../../test/fake-host.ts';
import { highlightedToViews } from './code-highlight.tsx';
import { Markdown } from './markdown.tsx';

afterEach(cleanup);

test('what a model writes loads nothing, runs nothing and becomes no element of its own', () => {
  const { container } = render(
    <Markdown
      text={[
        '<script>alert(1)</script><img src="https://spy.example/a.png" onerror="alert(1)">',
        '![ ](https://spy.example/b.png) ![plan](./plan.png) ![none]()',
        '[run](javascript:alert(1)) [mail](file:///etc/passwd) ![x](https://spy.example/c.png "t")',
        String.raw`$\href{javascript:alert(1)}{x}$ and $\includegraphics{https://spy.example/d.png}$`,
      ].join('\n\n')}
    />,
  );
  // Not even an anchor may remain: a link whose address is refused is drawn as its bare words.
  assert.equal(container.querySelectorAll('script, img, iframe, link, style, a, [onerror]').length, 0);
  const pictures = screen.getAllByTestId('markdown-blocked-image');
  // A blank description falls back to the word for an image. A relative path has no host of its
  // own and shows the placeholder base, and an empty source shows neither host nor address.
  assert.deepEqual(
    pictures.map((picture) => [picture.textContent, picture.title]),
    [
      ['🚫 image · spy.example', 'Blocked remote image: https://spy.example/b.png'],
      ['🚫 plan · relative.invalid', 'Blocked remote image: ./plan.png'],
      ['🚫 none', 'Blocked remote image'],
      ['🚫 x · spy.example', 'Blocked remote image: https://spy.example/c.png'],
    ],
  );
});

test('a link opens outside, with the main button and the middle one, and never in this window', () => {
  const host = installFakeHost({ [CHANNELS.shell.openExternal]: () => ({ ok: true }) });
  render(<Markdown text="See [the docs](https://example.com/a?b=1)." />);
  const link = screen.getByText('the docs');
  const went = [
    fireEvent.click(link),
    fireEvent(link, new MouseEvent('auxclick', { button: 1, bubbles: true, cancelable: true })),
  ];
  // fireEvent returns false when a handler prevented the default action, which here means that the
  // window itself did not follow the link.
  assert.deepEqual(went, [false, false]);
  assert.deepEqual(host.argsOf(CHANNELS.shell.openExternal), [
    ['https://example.com/a?b=1'],
    ['https://example.com/a?b=1'],
  ]);
});

/**
 * Holds the cases where a later line changes what stands before it: lines that continue a
 * paragraph, list item or quote, blank lines inside a list and a fence, and a link defined only at
 * the very end.
 */
const answer = `# Lock

Both **panes** ask
for it, \`once\`.
- one
  - inner

  more of one
- two

1. first

\`\`\`ts
const a = 1;

const b = \`\${a}\`;
\`\`\`
| a | b |
|---|---|
| 1 | 2 |

> quoted
still quoted

para
#hashtag stays in it

$$
x
$$

See [the docs][1].

[1]: https://example.com/
`;

test('an answer that arrives piece by piece looks like the same answer at once', () => {
  const whole = render(<Markdown text={answer} />).container.innerHTML;
  cleanup();
  // The steps cut the text at different places: at each character, within words, and across
  // several lines at once. The loop stops short of the full text, which then arrives with
  // streaming off.
  for (const step of [1, 7, 60]) {
    const { container, rerender } = render(<Markdown text="" streaming />);
    for (let end = step; end < answer.length; end += step) rerender(<Markdown text={answer.slice(0, end)} streaming />);
    const code = screen.getByTestId('markdown-code-block');
    rerender(<Markdown text={answer} />);
    // The definition in the last line causes a fresh parse of everything once streaming ends. The
    // element must survive it, which works because blocks are keyed by their offset in the text.
    if (step === 60) assert.equal(screen.getByTestId('markdown-code-block'), code, 'finished blocks stay as they are');
    assert.equal(container.innerHTML, whole);
    cleanup();
  }
});

test('code is named, copied whole and coloured once it is whole', async () => {
  const copied: string[] = [];
  Object.defineProperty(navigator, 'clipboard', {
    value: { writeText: async (text: string) => void copied.push(text) },
    configurable: true,
  });
  const fence = (language: string, code: string) => `\`\`\`${language}\n${code}\n\`\`\``;
  const { rerender, container } = render(<Markdown text={fence('ts', 'const a = 1;')} streaming />);
  // The fence is closed already, but the last block of a streaming text counts as open, so no
  // colours are asked for.
  assert.equal(container.querySelector('[data-highlighted]'), null);
  rerender(<Markdown text={fence('ts', 'const a = 1;')} />);
  // The grammar is imported on demand and the colouring waits for idle time, so the result cannot
  // be checked at once.
  await waitFor(() => assert.ok(container.querySelector('pre[data-highlighted="true"] .hljs-keyword')));
  assert.equal(screen.getByTestId('markdown-code-language').textContent, 'ts');
  fireEvent.click(screen.getByTestId('markdown-code-copy'));
  await screen.findByText('Copied');
  assert.deepEqual(copied, ['const a = 1;']);

  rerender(<Markdown text={fence('', 'plain')} />);
  assert.equal(screen.getByTestId('markdown-code-language').textContent, 'text');
});

test('only text and colour classes come out of a highlighter', () => {
  // Covers what must be dropped or kept: a foreign class and a style vanish, a value that is no
  // string leaves an empty span, and a node of unknown type is reduced to its text, which React
  // escapes.
  const tree = [
    {
      type: 'element',
      properties: { className: ['hljs-title', 'evil'], style: 'x' },
      children: [{ type: 'text', value: '<b>' }],
    },
    { type: 'element', properties: { className: ['evil'] }, children: [{ type: 'text', value: 7 }] },
    { type: 'comment', value: 'kept as text' },
  ];
  assert.equal(
    renderToStaticMarkup(<>{highlightedToViews(tree)}</>),
    '<span class="hljs-title">&lt;b&gt;</span><span></span>kept as text',
  );
});
