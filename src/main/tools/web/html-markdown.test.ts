/*
 * Checks the conversion of HTML to Markdown by whole outputs, and that hostile or broken pages
 * cost bounded time and space. The first table pairs small pages with their exact Markdown, two
 * tests cover titles and character references, and the last table builds very large inputs from a
 * repeated fragment. Each row becomes a test of its own, so a failure names its case.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decodeHtmlEntities } from './html-entities.ts';
import { htmlToMarkdown } from './html-markdown.ts';

for (const [name, html, markdown] of [
  [
    'headings and paragraphs',
    '<h2> A <i>b</i></h2><p>One\n  two<p>Three<br>four',
    '## A _b_\n\nOne two\n\nThree\nfour',
  ],
  ['spaces around marks', 'a<b> bold </b>b <s></s><em>c</em>', 'a **bold** b _c_'],
  [
    'links',
    '<base href="/d/"><a href="x?a=1&amp;b=(2)" title=\'say "hi"\'>go</a> <a href="javascript:x">no</a>',
    `[go](https://a.test/d/x?a=1&b=%282%29 "say 'hi'") no`,
  ],
  ['links without text', 'x<a href="/y"> </a>z', 'xz'],
  [
    'images',
    '<img src="/a b.png" alt="a [b]"><img alt="only"><img src="/c">',
    String.raw`![a \[b\]](https://a.test/a%20b.png)only`,
  ],
  [
    'code',
    '<code>a `b`</code> <pre class="lang-ts">\n  if (a)  \n\t``` b  </pre>',
    '`` a `b` ``\n\n````ts\n  if (a)  \n\t``` b\n````',
  ],
  ['lists', '<ol start=9><li>a<li>b<ul><li>c</li></ul><p>d</ol>', '9. a\n10. b\n\n    - c\n\n    d'],
  ['quotes', '<blockquote>a<blockquote>b</blockquote></blockquote>', '> a\n>\n> > b'],
  [
    'tables',
    '<table><caption>T</caption>stray<tr><td>a|b<td>c<tr><th>d</table>',
    String.raw`stray` + '\n\nT\n\n' + String.raw`| a\|b | c |` + '\n| --- | --- |\n| d | |',
  ],
  ['definitions', '<dl><dt>a<dd>b<dt>c<dd>d</dl>', '**a**\n\n  b\n\n**c**\n\n  d'],
  ['what is no tag', "a < b <3 <a it's> &copy &copy; &unknown; &#0;", "a < b <3 <a it's> © © &unknown; \ufffd"],
  ['what nobody sees', '<title>T</title><script>a<b</script><style>p{}</style><!-- x -->seen<!--', 'seen'],
  ['marks of the renderer', '&#3;0&#x3;\u00030\u0003<pre>code</pre>', '\ufffd0\ufffd0\n\n```\ncode\n```'],
] as const) {
  test(`Markdown of ${name}`, () => {
    assert.equal(htmlToMarkdown(html, 'https://a.test/').markdown, markdown);
  });
}

test('the title is the first one, decoded', () => {
  assert.equal(htmlToMarkdown('<head><title> A &amp;\n B </title></head><title>C</title>').title, 'A & B');
  // A blank title must leave the key out altogether, and not set it to an empty string.
  assert.equal('title' in htmlToMarkdown('<title> </title>x'), false);
});

test('references are read whole', () => {
  // Without its semicolon "&ltx" stays as written. A lone surrogate and 1114112, one above the
  // highest code point, become the replacement character. Case matters for é and É.
  assert.equal(decodeHtmlEntities('&LT;&ltx&#xD800;&#1114112;&eacute;&Eacute;&hellip;'), '<&ltx\ufffd\ufffdéÉ…');
});

// Each of these once took seconds, or grew without end.
for (const [name, html] of [
  ['tags that never end', '<a '.repeat(200_000)],
  ['strings that never end', '<a b="'.repeat(100_000)],
  ['blanks', `<p>${'<i> </i>'.repeat(60_000)}x`],
  ['blanks in a title', `<a href=/ title="x${' '.repeat(300_000)}x">a</a>`],
  ['nesting', '<blockquote>a'.repeat(50_000)],
  ['nested tables', '<table><tr><td>a'.repeat(30_000)],
  ['a row that widens all others', `<table><tr>${'<td>'.repeat(20_000)}${'<tr><td>a'.repeat(20_000)}`],
  ['raw text', '<script>'.repeat(100_000)],
] as const) {
  test(`a page of ${name} is read in time`, () => {
    // Measures the processor time of this process and not the clock, so waiting for a busy machine
    // counts for little.
    const start = process.cpuUsage();
    const { markdown } = htmlToMarkdown(html, 'https://a.test/');
    const { user } = process.cpuUsage(start);
    // Catches output that multiplies, as when one wide row makes thousands of others equally wide.
    assert.ok(markdown.length < 20 * html.length, `${markdown.length}`);
    // The figure is in microseconds, so the bound is two seconds.
    assert.ok(user < 2_000_000, `${user / 1000} ms`);
  });
}
