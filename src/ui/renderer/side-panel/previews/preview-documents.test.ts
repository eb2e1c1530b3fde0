/*
 * Checks the parts behind the previews without a browser: the wrapped HTML page, the split of text
 * into lines, the reading of tables and the report that a text is drawn. The tests call the
 * functions directly with small inputs, and two groups of them run from tables of named cases.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { linesOfText, linesOfTree } from './code-lines.ts';
import { previewHtmlDocument } from './preview-html-document.ts';
import { RenderedReport } from './rendered-report.ts';
import { columnLetters, parseDelimitedTable, rowNumberWidth } from './table-document.ts';

/**
 * The greedy match runs to the closing tags at the very end of the page, so a '</body>' inside a
 * script stays part of the result.
 */
const bodyOf = (page: string) => /<body>(.*)<\/body><\/html>$/s.exec(page)?.[1];

// Each case gives a name, the input, the expected body and what must stand in the head right after
// the theme's style.
for (const [name, html, body, head] of [
  ['a fragment', '<p>a</p>', '<p>a</p>', ''],
  [
    'a whole page',
    '<html><head><style>x</style></head><BODY class="b"><p>a</p></BODY></html>',
    '<p>a</p>',
    '<style>x</style>',
  ],
  ['two doctypes', '<!doctype html><!DOCTYPE html><html><header>a</header></html>', '<header>a</header>', ''],
  ['a body that never ends', '<body><p>a', '<p>a', ''],
  ['a script that writes a body', `<body><script>'</body>'</script>a</body>`, `<script>'</body>'</script>a`, ''],
] as const) {
  test(`a preview keeps what belongs to ${name}`, () => {
    const page = previewHtmlDocument(html);
    assert.equal(bodyOf(page), body);
    assert.ok(page.includes(`</style>${head}</head>`), page);
  });
}

test('the policy governs everything of the page, and allows scripts only on request', () => {
  // Anchored at the start of the page: the match fails if anything comes before the policy.
  const policyOf = (page: string) =>
    /^<!doctype html><html><head><meta http-equiv="Content-Security-Policy" content="([^"]*)">/
      .exec(page)?.[1]!
      .split('; ');
  const plain = policyOf(previewHtmlDocument('<head><base href="//x"></head>'))!;
  assert.equal(plain.length, 6);
  assert.equal(plain[0], "default-src 'none'");
  const withScripts = policyOf(previewHtmlDocument('', { allowScripts: true }))!;
  // With the entry at index 1 taken out, the policy with scripts must equal the plain one, so
  // allowing scripts loosens nothing else.
  assert.deepEqual(withScripts.toSpliced(1, 1), plain);
  assert.equal(withScripts[1], "script-src 'unsafe-inline' 'unsafe-eval'");
});

test('colours of a text go on over its line ends, and plain text has the same lines', () => {
  const span = (className: string[], ...children: any[]) => ({ type: 'element', properties: { className }, children });
  const text = (value: string) => ({ type: 'text', value });
  const tree = { children: [text('a '), span(['hljs-string', 'x'], text('b\n\n'), span([], text('c'))), text('\n')] };
  const string = (piece: string) => ({ text: piece, className: 'hljs-string' });
  // The span's text 'b\n\n' ends one line and leaves an empty one, then 'c' goes on in the colour
  // of the outer span. The last '\n' opens a final empty line.
  assert.deepEqual(linesOfTree(tree), [[{ text: 'a ' }, string('b')], [], [string('c')], []]);
  // '\r\n' counts as one line end and a lone '\r' as another, which gives the empty second line.
  assert.deepEqual(
    linesOfText('a\r\n\rb\n').map((runs) => runs.map((run) => run.text).join()),
    ['a', '', 'b', ''],
  );
});

test('columns are named as in a spreadsheet, and numbers of rows have room', () => {
  // Counting starts at 0, and there is no zero digit: 25 is Z, 26 is AA, 701 is ZZ and 702 is AAA.
  assert.deepEqual([0, 25, 26, 51, 52, 701, 702, 16_383].map(columnLetters), [
    'A',
    'Z',
    'AA',
    'AZ',
    'BA',
    'ZZ',
    'AAA',
    'XFD',
  ]);
  assert.deepEqual([12, 1_000, 100_000].map(rowNumberWidth), [36, 48, 64]);
});

// In the semicolon case the comma of '1,5' stays in its cell. Short and empty rows are filled up
// with empty cells to the width of the table.
for (const [name, text, rows] of [
  [
    'quotes, line ends in cells and a byte order mark',
    '\ufeffa,"b ""c""\nd"\r\n1,',
    [
      ['a', 'b "c"\nd'],
      ['1', ''],
    ],
  ],
  [
    'semicolons',
    'a;b\n1,5;2\n',
    [
      ['a', 'b'],
      ['1,5', '2'],
    ],
  ],
  [
    'short rows',
    'a,b,c\n\n1\n',
    [
      ['a', 'b', 'c'],
      ['', '', ''],
      ['1', '', ''],
    ],
  ],
  ['nothing', '', []],
] as const) {
  test(`a table is read from text with ${name}`, () => {
    assert.deepEqual(parseDelimitedTable(text, 'csv', false).sheet.rows, rows);
  });
}

test('a part of a table says so, and leaves out the row that it cuts', () => {
  // The flag true marks the text as cut off, so the unfinished row '3' is dropped.
  const { rows, rowsTruncated } = parseDelimitedTable('a\tb\n1\t2\n3', 'tsv', true).sheet;
  assert.deepEqual(
    { rows, rowsTruncated },
    {
      rows: [
        ['a', 'b'],
        ['1', '2'],
      ],
      rowsTruncated: true,
    },
  );
  // 300 cells of 'x' and one long cell make 301 columns, of which 200 are kept.
  const wide = parseDelimitedTable(`${'x,'.repeat(300)}${'y'.repeat(2_001)}`, 'csv', false).sheet;
  assert.deepEqual([wide.totalColumns, wide.rows[0]!.length, wide.columnsTruncated], [301, 200, true]);
});

test('a text is rendered once it and all its diagrams are; one that went away is not waited for', () => {
  const report = new RenderedReport();
  const told: string[] = [];
  const [first, second] = [report.expect(), report.expect()];
  report.shown(() => told.push('rendered'));
  first.ready();
  assert.deepEqual(told, []);
  second.dispose();
  // Expected and settled after the report was told: the callback must not run a second time.
  report.expect().ready();
  assert.deepEqual(told, ['rendered']);
});
