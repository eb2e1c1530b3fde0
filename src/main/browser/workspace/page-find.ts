import type { BrowserFindRequest } from '../../../shared/browser-workspace.ts';
import type { BrowserGuest } from '../contracts.ts';
import { untilAborted } from '../../tool-execution/until-aborted.ts';
import { withDebugSession } from './live-tab.ts';

// The browser lends a guest no search of its own. What was found is selected, which a page without the focus hardly shows:
// it is marked as well.
const FIND = `(text, forward, findNext) => {
  const selection = getSelection();
  if (!findNext && selection.rangeCount) forward ? selection.collapseToStart() : selection.collapseToEnd();
  const found = find(text, false, !forward, true, false, true);
  CSS.highlights.delete('qor-found');
  if (!found || !selection.rangeCount) return;
  if (!document.adoptedStyleSheets.some((sheet) => sheet.cssRules[0]?.selectorText === '::highlight(qor-found)')) {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync('::highlight(qor-found) { background: #ff9632; color: #000 }');
    document.adoptedStyleSheets.push(sheet);
  }
  CSS.highlights.set('qor-found', new Highlight(selection.getRangeAt(0)));
}`;
const STOP = `() => void CSS.highlights.delete('qor-found')`;

export const findInPage = (guest: BrowserGuest, { text, forward, findNext }: BrowserFindRequest): Promise<void> =>
  callInPage(guest, FIND, [text, forward, findNext]);

/** What was found stays selected, so that it can be copied. */
export const stopFindInPage = (guest: BrowserGuest): Promise<void> => callInPage(guest, STOP, []);

/** A page that is busy with itself answers nothing. */
const ANSWER_MS = 10_000;

// In a world of its own, where no script of the page stands in the way.
const callInPage = (guest: BrowserGuest, functionDeclaration: string, values: unknown[]): Promise<void> =>
  untilAborted(
    AbortSignal.timeout(ANSWER_MS),
    withDebugSession(guest, async (session) => {
      const { frameTree } = await session.send('Page.getFrameTree');
      const { executionContextId } = await session.send('Page.createIsolatedWorld', {
        frameId: frameTree.frame.id,
        worldName: 'qor-find',
      });
      await session.send('Runtime.callFunctionOn', {
        executionContextId,
        functionDeclaration,
        arguments: values.map((value) => ({ value })),
      });
    }),
  );
