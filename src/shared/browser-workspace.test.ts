/*
 * Builds tests from tables of values that the parsers for requests, states, images and answers
 * must accept or refuse. Rows spread a change over a valid base object, so that a refusal can be
 * traced to that change. The bases are shared between rows and copied by the spread, so no test
 * alters what another one reads. What is compared is mainly whether something came back at all;
 * only the bookmark test looks at the content of a parsed request.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type BrowserWorkspaceOperation,
  browserWorkspaceValues,
  parseBrowserPreviewImage,
  parseBrowserWorkspaceCapture,
  parseBrowserWorkspacePreview,
  parseBrowserWorkspaceRequest,
  parseBrowserWorkspaceState,
} from './browser-workspace.ts';

/**
 * The generation starts at 1, the lowest that passes; the row with 0 shows the other side of that
 * edge.
 */
const tab = { tabId: 't', documentGeneration: 1 };
const rule = { origin: 'https://a.example', permission: 'camera', decision: 'allow' };
/**
 * Holds what a search needs besides its text, so the rows with 256 and 257 characters differ in
 * length alone.
 */
const find = { ...tab, text: 'x', forward: true, findNext: false };
const clip = { x: 0, y: 0, width: 1, height: 1 };

// Limits are tested in pairs where the edge matters: 256 characters to find pass and 257 do not.
// The port rows show that an origin must be written as the URL standard writes it: port 81 stays,
// while 443 is dropped for https and so no longer matches the input.
for (const [name, operation, request, passes] of [
  ['state asked for with nothing', 'getState', undefined, true],
  ['state asked for with null', 'getState', null, false],
  ['history cleared with a filter', 'clearHistory', {}, false],
  ['a bookmark of a local file', 'setBookmark', { url: 'file:///a', title: '', bookmarked: true }, false],
  ['an address with a password', 'setBookmark', { url: 'http://u:p@a.example', title: '', bookmarked: true }, false],
  ['a title over the cap', 'setBookmark', { url: 'http://a.example', title: 'x'.repeat(301), bookmarked: true }, false],
  ['a rule', 'setSitePermission', { ...tab, ...rule }, true],
  ['a rule with another port', 'setSitePermission', { ...tab, ...rule, origin: 'http://a.example:81' }, true],
  ['a rule with the usual port', 'setSitePermission', { ...tab, ...rule, origin: 'https://a.example:443' }, false],
  ['a rule for a path', 'setSitePermission', { ...tab, ...rule, origin: 'https://a.example/' }, false],
  ['a rule for something else', 'setSitePermission', { ...tab, ...rule, permission: 'usb' }, false],
  ['a text to find', 'find', { ...find, text: 'x'.repeat(256) }, true],
  ['a text that is too long', 'find', { ...find, text: 'x'.repeat(257) }, false],
  ['only spaces to find', 'find', { ...find, text: '   ' }, false],
  ['the smallest zoom', 'zoom', { ...tab, factor: 0.5 }, true],
  ['a zoom over the cap', 'zoom', { ...tab, factor: 3.01 }, false],
  ['no zoom at all', 'zoom', { ...tab, factor: Number.NaN }, false],
  ['a part of the page', 'capture', { ...tab, fullPage: false, clip }, true],
  ['a part and the whole', 'capture', { ...tab, fullPage: true, clip }, false],
  ['an empty part', 'capture', { ...tab, clip: { ...clip, width: 0 } }, false],
  ['a preview of no document', 'preview', { ...tab, documentGeneration: 0 }, false],
  ['a field too many', 'stopFind', { ...tab, text: '' }, false],
] satisfies [string, BrowserWorkspaceOperation, unknown, boolean][]) {
  test(`a request ${passes ? 'passes' : 'is refused'}: ${name}`, () => {
    // The comparison must be with null and not a test for truth, because the accepted request of
    // getState is undefined.
    assert.equal(parseBrowserWorkspaceRequest(operation, request) !== null, passes);
  });
}

test('a bookmark is asked for in any spelling and kept in one', () => {
  const bookmark = { url: 'HTTPS://A.example:443', title: 'A', bookmarked: true };
  assert.equal(parseBrowserWorkspaceRequest('setBookmark', bookmark)?.url, 'https://a.example/');
});

const page = { url: 'https://a.example/', title: 'A', at: 1 };
/**
 * Some values look odd but are valid: a total of 0 with 9 bytes received, a zoom factor of 5
 * although a request may ask for 3 at most, and a blank tab. The two rules share an origin and
 * differ in permission, so they count as two.
 */
const state = {
  revision: 0,
  bookmarks: [page],
  history: [page],
  sitePermissions: [rule, { ...rule, permission: 'microphone' }],
  downloads: [{ id: 'd', name: 'f', receivedBytes: 9, totalBytes: 0, at: 1, state: 'progressing' }],
  tabs: [{ ...tab, url: 'about:blank', title: '', zoomFactor: 5 }],
  storageStatus: 'ready',
  capabilities: { fullscreen: false },
};

// A change replaces a whole top-level field, which is why the row about a file spreads the first
// tab again to keep its other fields valid.
for (const [name, change, passes] of [
  ['as it is', {}, true],
  ['with an address in another spelling', { bookmarks: [{ ...page, url: 'https://a.example' }] }, false],
  ['with one page twice', { history: [page, { ...page, at: 2 }] }, false],
  ['with two rules about one thing', { sitePermissions: [rule, { ...rule, decision: 'block' }] }, false],
  ['with a tab that shows a file', { tabs: [{ ...state.tabs[0], url: 'file:///a' }] }, false],
  ['with too many rules', { sitePermissions: Array(501).fill(rule) }, false],
  ['with a secret', { secret: 1 }, false],
] as const) {
  test(`a state ${passes ? 'passes' : 'is refused'} ${name}`, () => {
    assert.equal(parseBrowserWorkspaceState({ ...state, ...change }) !== null, passes);
  });
}

const preview = { dataUrl: 'data:image/jpeg;base64,AAAA', width: 320, height: 200 };
/**
 * 5000 times 6400 is 32,000,000 pixels, which passes; one more row of pixels makes 32,005,000 and
 * is refused.
 */
const capture = {
  ...tab,
  dataUrl: 'data:image/png;base64,AA==',
  width: 5000,
  height: 6400,
  bytes: 1,
  originalWidth: 1,
  originalHeight: 1,
  scale: 1,
  truncated: false,
};
/**
 * The two fields are valid only together, so the half stitched row takes just one of them.
 */
const stitched = { captureMethod: 'scroll-and-stitch', stickyHeadersDeduplicated: false };

for (const [name, parse, value, passes] of [
  ['a preview', parseBrowserWorkspacePreview, { ...tab, ...preview }, true],
  ['a preview that is too wide', parseBrowserWorkspacePreview, { ...tab, ...preview, width: 321 }, false],
  ['a preview of another kind', parseBrowserWorkspacePreview, { ...tab, ...preview, dataUrl: capture.dataUrl }, false],
  ['a preview with other things beside it', parseBrowserPreviewImage, { ...preview, more: 1 }, true],
  ['a capture', parseBrowserWorkspaceCapture, capture, true],
  ['a stitched capture', parseBrowserWorkspaceCapture, { ...capture, ...stitched }, true],
  ['a half stitched capture', parseBrowserWorkspaceCapture, { ...capture, captureMethod: 'scroll-and-stitch' }, false],
  ['a capture with too many pixels', parseBrowserWorkspaceCapture, { ...capture, height: 6401 }, false],
  ['a capture of the largest size', parseBrowserWorkspaceCapture, { ...capture, dataUrl: large(13_981_014) }, true],
  ['a capture over the cap', parseBrowserWorkspaceCapture, { ...capture, dataUrl: large(13_981_015) }, false],
  ['an answer to a search', browserWorkspaceValues.find, { requestId: 0 }, true],
  ['a zoom that no page can have', browserWorkspaceValues.zoom, { factor: 4 }, false],
] as const) {
  // Folds both signs of refusal into one: the parse functions return null, the entries of
  // browserWorkspaceValues undefined.
  test(`${name} ${passes ? 'passes' : 'is refused'}`, () => assert.equal((parse(value) ?? null) !== null, passes));
}

/**
 * The length counts the Base64 characters alone, since the cap adds the header separately. For
 * 10,485,760 bytes, four thirds is 13,981,013.3, rounded up to 13,981,014: the last length that
 * passes.
 */
function large(length: number): string {
  return `data:image/png;base64,${'A'.repeat(length)}`;
}
