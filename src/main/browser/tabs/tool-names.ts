// The tools of the browser, by name: the risk of a call is judged before its tool exists.
export const BROWSER_TOOLS = Object.freeze({
  tabs: 'browser_tabs',
  snapshot: 'browser_snapshot',
  readText: 'browser_read_text',
  screenshot: 'browser_screenshot',
  wait: 'browser_wait',
  navigate: 'browser_navigate',
  click: 'browser_click',
  type: 'browser_type',
  hover: 'browser_hover',
  drag: 'browser_drag',
  select: 'browser_select',
  scroll: 'browser_scroll',
  upload: 'browser_upload',
  pressKey: 'browser_press_key',
  tabNew: 'browser_tab_new',
  tabClose: 'browser_tab_close',
} as const);
export type BrowserToolName = (typeof BROWSER_TOOLS)[keyof typeof BROWSER_TOOLS];

/** Of one text of a page, such as its title, in the head of a result. */
export const PAGE_STRING_CAP = 200;
/** Of everything that a page brings into one result. */
export const FENCED_OUTPUT_CAP = 50_000;

const names = new Set<string>(Object.values(BROWSER_TOOLS));

export const isBrowserToolName = (name: string): name is BrowserToolName => names.has(name);

/** The tools that go to an address which their input names. */
export const isBrowserUrlToolName = (name: string): boolean =>
  name === BROWSER_TOOLS.navigate || name === BROWSER_TOOLS.tabNew;
