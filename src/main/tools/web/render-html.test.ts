/*
 * Holds the sanitizer and the tool around it to what they promise. A table of pages goes straight
 * to the sanitizer, which must give back both the remaining page and its warnings; long runs of
 * unfinished tags must not cost much time; and the tool itself is run to look at the record or
 * error in its output.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  createRenderHtmlTool,
  RENDER_HTML_DEFAULT_HEIGHT,
  RENDER_HTML_MAX_BYTES,
  RENDER_HTML_MAX_HEIGHT,
  RENDER_HTML_MIN_HEIGHT,
} from './render-html.ts';
import { sanitizeRenderHtml } from './sanitize-render-html.ts';

// A row is a name, a page, what is left of it and the warnings. These come in the order of the
// rules, not of removal: in the frame in pieces the embed goes first but is named last.
for (const [name, html, sanitized, ...warnings] of [
  [
    'a closed and an open frame',
    'a<iframe src=x>b</iframe >c<IFRAME src="y>z">d',
    'acd',
    'removed <iframe>',
    'removed <iframe>',
  ],
  ['a frame in pieces', '<ifr<embed>ame src=x>a', 'a', 'removed <iframe>', 'removed <embed>'],
  [
    'frames and sets of them',
    '<frameset><frame></frameset><object>x</object>a',
    'a',
    'removed <object>',
    'removed <frame>',
    'removed <frameset>',
  ],
  [
    'a page that moves on',
    '<META HTTP-EQUIV = refresh content=1><meta charset=x>',
    '<meta charset=x>',
    'removed <meta refresh>',
  ],
  [
    'scripts from elsewhere',
    '<script src="a>b" async src=c>x</script><script>y</script>',
    '<script async>x</script><script>y</script>',
    'removed <script src>',
  ],
  [
    'links',
    '<a href="#x">a</a><a class=b href=\'/y\'>b</a><abbr href=z>',
    '<a href="#x">a</a><a class=b>b</a><abbr href=z>',
    'removed <a href>',
  ],
  ['a tag that only the wrapping would close', 'a<iframe src=x ', 'a', 'removed <iframe>'],
  [
    'an ordinary page',
    '<style>p{}</style><p onclick="x()">a<form><img src=b>',
    '<style>p{}</style><p onclick="x()">a<form><img src=b>',
  ],
] as const) {
  test(`the page keeps the rest of ${name}`, () => {
    assert.deepEqual(sanitizeRenderHtml(html), { sanitized, warnings });
  });
}

test('no page takes long', () => {
  const start = process.cpuUsage();
  for (const piece of ['<script ', '<a b="', '<iframe', '<object', ' ', "<a href='", '<meta http-equiv ']) {
    // Fills the page up to about the byte limit; repeat rounds a broken count down.
    sanitizeRenderHtml(`<a ${piece.repeat(RENDER_HTML_MAX_BYTES / piece.length)}`);
  }
  // Processor time in microseconds, so two seconds for the pages together; waiting does not count.
  assert.ok(process.cpuUsage(start).user < 2_000_000);
});

const render = async (input: object) => {
  const { output, isError } = await createRenderHtmlTool().execute(input, {});
  return { isError, ...JSON.parse(output) };
};

test('the record has what the window needs', async () => {
  const { kind, title, html } = await render({ html: '<b>x</b>', title: ` <b>${'t'.repeat(60)}` });
  // The tag and 60 letters make 63 characters, cut to 60 before escaping.
  assert.deepEqual([kind, title.length], ['qor.render_html', 60]);
  assert.match(html, /^<!doctype html>.*<title>&lt;b&gt;t+<\/title>.*<body><b>x<\/b><\/body><\/html>$/);
  assert.match((await render({ html: 'x', title: ' ' })).html, /<title>Qor render</);
  for (const [height, expected] of [
    [undefined, RENDER_HTML_DEFAULT_HEIGHT],
    ['tall', RENDER_HTML_DEFAULT_HEIGHT],
    ['300', 300],
    [200.9, 200],
    [-5, RENDER_HTML_MIN_HEIGHT],
    [1e9, RENDER_HTML_MAX_HEIGHT],
  ] as const) {
    assert.equal((await render({ html: 'x', height })).height, expected);
  }
  assert.equal((await render({ html: ' \n' })).error, 'html is required');
  // The character takes three bytes: 43,691 of them make 131,073, one more than allowed.
  assert.match((await render({ html: '가'.repeat(RENDER_HTML_MAX_BYTES / 3 + 1) })).error, /^html too large/);
});
