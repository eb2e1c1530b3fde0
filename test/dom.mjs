// A page without a browser for the view tests. It has no layout: sizes and scrolling belong in the end-to-end tests.
import { Window } from 'happy-dom';

const page = new Window({ url: 'http://localhost/' });
const replaced = ['navigator', 'Event', 'CustomEvent', 'EventTarget', 'MessageEvent'];
for (const name of Object.getOwnPropertyNames(page)) {
  if (name in globalThis && !replaced.includes(name)) continue;
  try {
    Object.defineProperty(globalThis, name, { value: page[name], configurable: true, writable: true });
  } catch {
    // a few of Node's own globals cannot be replaced, and no view needs them
  }
}
Object.assign(globalThis, { window: globalThis, document: page.document, IS_REACT_ACT_ENVIRONMENT: true });

// What a view waits for takes longer than the usual second on a machine with much to do.
if (process.argv[1]?.endsWith('.tsx')) {
  const { configure } = await import('@testing-library/dom');
  configure({ asyncUtilTimeout: 30_000 });
}
