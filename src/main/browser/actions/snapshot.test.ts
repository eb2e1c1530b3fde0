/*
 * Tests how a page's accessibility nodes become text for an agent, and how the options of a list
 * are read. Pages are written as small nested trees, which a helper turns into the flat list of
 * linked nodes that the renderers take. Snapshots in one test share a ref table, so the refs they
 * expect depend on the order of the calls before them. The expected texts are exact, down to
 * indentation and numbering.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AccessibilityNode } from './accessibility.ts';
import { readableText } from './readable-text.ts';
import { BrowserRefTable } from './ref-table.ts';
import { renderSnapshot, type SnapshotOptions } from './render-snapshot.ts';
import { nativeSelectOptions } from './select-options.ts';

/**
 * Arrays after the name are children. Plain objects are laid over the node itself, to give it
 * properties, a value or the ignored flag.
 */
type Tree = [role: string, name: string, ...children: (Tree | Partial<AccessibilityNode>)[]];

/** Nodes of a page, named by the order in which they stand. */
function page(tree: Tree): AccessibilityNode[] {
  const nodes: AccessibilityNode[] = [];
  const add = ([role, name, ...rest]: Tree, parentId?: string): string => {
    const nodeId = String(nodes.length + 1);
    // The place is taken before the children are added, so a parent always has a lower number than
    // its children, and each ID is the node's position counted from 1.
    const at = nodes.push({ nodeId }) - 1;
    const more = rest.filter((one) => !Array.isArray(one));
    const childIds = rest.filter(Array.isArray).map((child) => add(child as Tree, nodeId));
    const given = { nodeId, childIds, backendDOMNodeId: Number(nodeId), role: { value: role }, name: { value: name } };
    // The root has no parent: the condition is false there, and Object.assign passes over it. The
    // given objects come last, so they can replace any default.
    nodes[at] = Object.assign(given, parentId !== undefined && { parentId }, ...more) as AccessibilityNode;
    return nodeId;
  };
  add(tree);
  return nodes;
}

const PAGE = { pageUrl: 'https://a.test/#top', loaderId: 'L', documentId: 1 };

/**
 * One table serves all calls of a test, as refs and changes only carry over within the same table.
 */
function snapshots() {
  const refs = new BrowserRefTable();
  const take = (tree: Tree, options: SnapshotOptions = {}, where = PAGE) =>
    renderSnapshot(refs, 'tab-1', where, page(tree), options);
  return { refs, take };
}

test('a snapshot shows what is there, and names what can be used', () => {
  const { take } = snapshots();
  const tree: Tree = [
    ...(['RootWebArea', 'Shop'] as const),
    ['generic', '', ['heading', 'Two\nlines "quoted"', { properties: [{ name: 'level', value: { value: 1 } }] }]],
    ['list', '', ['listitem', '', ['link', 'Home', { properties: [{ name: 'focused', value: { value: 'true' } }] }]]],
    ['generic', 'Menu', { properties: [{ name: 'focusable', value: { value: true } }] }],
    ['textbox', 'Name', { value: { value: 'Ada' }, properties: [{ name: 'invalid', value: { value: 'false' } }] }],
    ['none', 'unseen', { ignored: true }, ['button', 'Go']],
    ['Iframe', 'ad', ['button', 'Buy']],
    ['StaticText', 'Text', ['InlineTextBox', 'Text']],
  ];
  // Unnamed boxes leave no line, and what they hold moves up a level. "Go" is listed although its
  // parent is ignored, but "Buy" inside the frame is not: only the given origins stand for frames.
  const { text, refCount } = take(tree, { frameOrigins: ['https://ads.test:443', null] });
  assert.equal(
    text,
    `- RootWebArea "Shop"
  - heading "Two lines \\"quoted\\"" [level=1]
  - link "Home" [focused] [ref=e1]
  - generic "Menu" [ref=e2]
  - textbox "Name" [ref=e3]: "Ada"
  - button "Go" [ref=e4]
  - StaticText "Text"
- iframe "https://ads.test:443" [contents omitted; no refs]
- iframe opaque origin [contents omitted; no refs]`,
  );
  assert.equal(refCount, 4);
  // The nodes have the same IDs, roles and names as before, so the other kind of snapshot gives
  // them the same refs.
  assert.equal(
    take(tree, { interactive: true }).text,
    '- link "Home" [focused] [ref=e1]\n- generic "Menu" [ref=e2]\n- textbox "Name" [ref=e3]: "Ada"\n- button "Go" [ref=e4]',
  );
  // The first line has 20 characters and the second would end at 65, so only the first fits into
  // 60. The count still includes the refs of lines that were cut.
  assert.deepEqual(take(tree, { maxChars: 60 }), {
    text: '- RootWebArea "Shop"',
    truncated: true,
    refCount: 4,
    delta: false,
  });
});

test('a snapshot can tell only what has changed, and old names never mean another element', () => {
  const { refs, take } = snapshots();
  const shop = (button: string): Tree => ['RootWebArea', 'Shop', ['button', button], ['link', 'Home']];
  assert.equal(take(shop('Buy'), { delta: true }).delta, false);
  assert.deepEqual(take(shop('Buy'), { delta: true }).text, '(no changes since the previous snapshot)');
  // The button keeps its node but not its name. It therefore gets e3, as e2 went to the link,
  // while e1 goes on meaning "Buy". The link is unchanged and not mentioned.
  const changed = take(shop('Sold out'), { delta: true });
  assert.deepEqual([changed.text, changed.delta], ['- - button "Buy" [ref=e1]\n+ - button "Sold out" [ref=e3]', true]);
  assert.equal(refs.get('e1')?.name, 'Buy');

  refs.rebind('e3', 77);
  assert.equal(refs.get('e3')?.backendNodeId, 77);
  // A new loader makes the tab's state start anew, so the same button is now e4. The record of e3
  // stays with the old document until the tab is dropped.
  take(shop('Sold out'), {}, { ...PAGE, loaderId: 'another document' });
  assert.deepEqual([refs.get('e3')?.loaderId, refs.get('e4')?.loaderId], ['L', 'another document']);
  refs.dropTab('tab-1');
  assert.equal(refs.get('e4'), undefined);
});

test('the readable text is that of the main part, without repetitions and frames', () => {
  const nav: Tree = ['navigation', '', ['link', 'Menu']];
  // The heading has a child and leaves the speaking to it, while the childless paragraph and links
  // speak for themselves. The second "read on" directly follows the first and is dropped.
  const inner: Tree[] = [
    ['heading', 'Title', ['StaticText', 'Title']],
    ['paragraph', 'A leaf  speaks'],
    ['link', 'read on'],
    ['link', 'read on'],
    ['Iframe', '', ['StaticText', 'ad']],
  ];
  for (const [name, tree, text] of [
    ['main', [nav, ['main', '', ...inner]], 'Title\nA leaf speaks\nread on'],
    [
      'article',
      [nav, ['article', '', ...inner], ['article', '', ['StaticText', 'Second']]],
      'Title\nA leaf speaks\nread on\nSecond',
    ],
    ['page', [nav, ...inner], 'Menu\nTitle\nA leaf speaks\nread on'],
  ] satisfies [string, Tree[], string][])
    assert.deepEqual(readableText(page(['RootWebArea', '', ...tree])), { text, truncated: false }, name);
  // The emoji takes two code units, which makes 200,001 in all. A cut at 200,000 would split it,
  // so the text ends after the last x.
  const long = readableText(page(['RootWebArea', '', ['StaticText', `${'x'.repeat(199_999)}😀`]]));
  assert.deepEqual([long.text.length, long.truncated, long.text.isWellFormed()], [199_999, true, true]);
});

test('a list is chosen from by value only when each value means one option', () => {
  const text = (nodeValue: string) => ({ nodeName: '#text', nodeType: 3, nodeValue });
  const option = (label: string, ...attributes: string[]) => ({
    ...{ nodeName: 'OPTION', nodeType: 1, backendNodeId: 1, attributes },
    children: [text(label)],
  });
  const select = (children: object[], ...attributes: string[]) =>
    nativeSelectOptions({ nodeName: 'SELECT', attributes, children: children as never });
  // The option says nothing of being disabled and has no value of its own: the first comes from
  // the group, the second from its text.
  const group = { nodeName: 'OPTGROUP', attributes: ['disabled', ''], children: [option('Never')] };
  assert.deepEqual(select([option(' One\n thing ', 'value', '1'), group]), [
    { value: '1', label: 'One thing', disabled: false },
    { value: 'Never', label: 'Never', disabled: true },
  ]);
  const many = (count: number) => Array.from({ length: count }, (_, i) => option(`${i}`));
  assert.equal(select(many(200)).length, 200);
  // One option over the limit, no options and a repeated label all count as ambiguous. An option
  // without a node ID fails by itself, before the list is judged.
  for (const [code, work] of [
    ['ambiguous-select', () => select(many(201))],
    ['ambiguous-select', () => select([])],
    ['ambiguous-select', () => select([option('Same', 'value', '1'), option('Same', 'value', '2')])],
    ['not-native-select', () => select(many(1), 'multiple', '')],
    ['bad-select', () => select([{ ...option('x'), backendNodeId: undefined }])],
  ] as const)
    assert.throws(work, { code });
});
