// What an agent does with the elements of a page. What is the user's own affair is refused before anything is sent.
import { setTimeout as sleep } from 'node:timers/promises';
import { validateExternalUrl } from '../../../shared/external-url.ts';
import { BrowserActionError } from '../contracts.ts';
import type { AgentPage, Element } from './agent-page.ts';
import { KEYS } from './key-table.ts';
import { type ActivationWords, assertNotManual } from './manual-submit.ts';
import * as inPage from './page-functions.ts';
import { movePointer, type PageInput, type Point } from './page-input.ts';
import { nativeSelectOptions } from './select-options.ts';
import { isRedacted, sensitiveFieldKind } from './sensitive-fields.ts';
import type { ActionElement, ObserveElement, ScrollDirection } from './types.ts';

/**
 * Together with TYPING_MS this bounds the waiting in `#fill`: three attempts of 1.5 seconds, some
 * 4.5 seconds besides the page calls.
 */
const TYPING_ATTEMPTS = 3;
const TYPING_MS = 1_500;
const HOVER_MS = 1_000;
/** Enter and Space press these, and so does the click that gives them the keyboard. */
const ACTIVATED_BY_KEY = new Set(
  'button checkbox DisclosureTriangle link menuitem menuitemcheckbox menuitemradio option radio switch tab treeitem'.split(
    ' ',
  ),
);

/** Runs the input, then waits for the page that it may lead to. */
export type Navigating = <T>(page: AgentPage, work: (isLeaving: () => boolean) => Promise<T>) => Promise<T>;

/**
 * Click, type, pressKey and drag nest alike: `#navigating` outside, a turn at the input within it,
 * and the reading of points and words innermost, so that these describe the page as it is just
 * before the input. Scroll takes a turn but waits for no navigation; hover and select do neither.
 */
export class ElementActions {
  readonly #input: PageInput;
  readonly #navigating: Navigating;

  constructor(input: PageInput, navigating: Navigating) {
    this.#input = input;
    this.#navigating = navigating;
  }

  async click(page: AgentPage, ref: string, observe?: ObserveElement): Promise<void> {
    const element = await page.resolve(ref);
    if (observe) {
      const attributes = await page.attributes(element.nodeId);
      // A relative href is resolved against the page's address: `b` in a page at `/x/a` becomes
      // `/x/b` on the same host. What does not parse gives undefined here, not an exception.
      const link = validateExternalUrl(URL.parse(attributes.get('href') ?? '', page.guest.url())?.href);
      const shown = shownElement(element, attributes);
      if (attributes.has('href') && link.ok) observe(shown, link.url);
      else observe(shown);
    }
    await this.#navigating(page, (isLeaving) =>
      this.#input.inTurn(page, async () => {
        const point = await pointOf(page, element);
        // Not strict, so a click is judged by its form only if the control is itself a button;
        // clicking into a text field of a checkout form passes.
        await guard(page, element, false);
        await this.#input.click(page, point, isLeaving);
      }),
    );
  }

  async type(
    page: AgentPage,
    { ref, text, submit = false }: { ref: string; text: string; submit?: boolean },
    observe?: ObserveElement,
  ): Promise<void> {
    const element = await page.resolve(ref);
    const attributes = await page.attributes(element.nodeId);
    const kind = sensitiveFieldKind(attributes);
    // Thrown before the observer hears of the action and before the field gets focus, so a refused
    // field stays as it was.
    if (kind)
      throw new BrowserActionError('sensitive-field', `refused: ${ref} is ${kind}; the user types those themselves`);
    // Asked before typing, so that a form the user must send himself is not filled in first. It is
    // asked again before Enter, because the page may have changed the form in answer to the text.
    if (submit) await guard(page, element, true);
    // The name is blanked here whatever `shownElement` decided; role and ref remain.
    observe?.({ ...shownElement(element, attributes), name: '', redacted: true });
    await this.#navigating(page, (isLeaving) =>
      this.#input.inTurn(page, async () => {
        await this.#fill(page, element, text);
        if (!submit) return;
        await guard(page, element, true);
        // A page that is already leaving may not report the press, so silence is an error only
        // while it stays.
        if (!(await this.#input.press(page, keyOf('Enter'))) && !isLeaving()) throw keyLost();
      }),
    );
  }

  async pressKey(page: AgentPage, name: string, ref?: string): Promise<void> {
    const key = keyOf(name);
    const activates = name === 'Enter' || name === 'Space';
    const element = ref === undefined ? undefined : await page.resolve(ref);
    // `#giveFocus` may click the element to focus it, and the key would then activate it a second
    // time. Without a ref nothing is clicked, so the role is not asked.
    if (activates && element && ACTIVATED_BY_KEY.has(element.record.role))
      throw new BrowserActionError(
        'use-click',
        `${ref} is a ${element.record.role}: pressing ${name} in it would click it twice; use browser_click`,
      );
    // Comes before `#giveFocus`, whose click could itself set something off. The second call,
    // after it, judges the page as the focus change has left it.
    if (activates) await guard(page, element, name === 'Enter');
    await this.#navigating(page, (isLeaving) =>
      this.#input.inTurn(page, async () => {
        if (element) await this.#giveFocus(page, element);
        if (activates) await guard(page, element, name === 'Enter');
        if ((await this.#input.press(page, key)) || isLeaving()) return;
        if (element) throw keyLost();
        throw new BrowserActionError(
          'no-focus',
          'the page does not have keyboard focus, so the key would go nowhere; pass ref to press it in an element',
        );
      }),
    );
  }

  async hover(page: AgentPage, ref: string): Promise<void> {
    const element = await page.resolve(ref);
    const point = await pointOf(page, element);
    await movePointer(page, point);
    // The move is sent once; only the question is repeated, for about a second, until the page
    // says that the element is hovered.
    const isSeen = await becomes(page, HOVER_MS, () => page.call<boolean>(element.nodeId, inPage.isHovered));
    if (!isSeen)
      throw new BrowserActionError('no-pointer-position', 'the page did not report the pointer move in its window');
  }

  async drag(page: AgentPage, sourceRef: string, targetRef: string): Promise<void> {
    const source = await page.resolve(sourceRef);
    const target = await page.resolve(targetRef);
    const attributes = await page.attributes(source.nodeId);
    // Links and images can be dragged in HTML without the attribute; other elements need
    // `draggable="true"`.
    const isDraggable = attributes.get('draggable') === 'true' || ['link', 'img', 'image'].includes(source.record.role);
    await this.#navigating(page, () =>
      this.#input.inTurn(page, async () => {
        const to = await pointOf(page, target);
        const from = await pointOf(page, source); // last: bringing the target into view may have moved it
        // Bringing the source into view may have moved the target in its turn. If the target
        // yields no point now, the drag falls back on the first one, `to`.
        const stillTo = await pointOf(page, target, false);
        await this.#input.drag(page, {
          source: from,
          target: stillTo ?? to,
          isDraggable,
          // Resolves both refs anew and compares node ids, so that a page which has redrawn either
          // end gets an error and not a drop on some other node.
          async targetAgain() {
            const ends = [await page.resolve(sourceRef), await page.resolve(targetRef)];
            if (ends[0]?.nodeId !== source.nodeId || ends[1]?.nodeId !== target.nodeId)
              throw new BrowserActionError('stale-ref', 'the drag endpoints changed; no drop was sent');
            return pointOf(page, target);
          },
        });
      }),
    );
  }

  async scroll(page: AgentPage, ref: string, direction: ScrollDirection, pixels: number): Promise<void> {
    const element = await page.resolve(ref);
    await this.#input.inTurn(page, async () => {
      const point = await pointOf(page, element);
      // Up and left are negative: 300 pixels up gives deltaY -300, 300 to the right gives deltaX
      // 300. The other axis stays 0.
      const distance = direction === 'up' || direction === 'left' ? -pixels : pixels;
      const isSideways = direction === 'left' || direction === 'right';
      const delta = isSideways ? { deltaX: distance, deltaY: 0 } : { deltaX: 0, deltaY: distance };
      await this.#input.wheel(page, point, delta);
    });
  }

  async select(page: AgentPage, ref: string, value: string): Promise<void> {
    const { nodeId } = await page.resolve(ref);
    const options = nativeSelectOptions(await page.describe(nodeId, -1));
    // Checked on the described options first, so an absent or disabled value is refused before the
    // page is touched. The page function checks again, as the list may change in between.
    if (!options.some((option) => option.value === value && !option.disabled))
      throw new BrowserActionError('bad-select', 'the requested enabled option is not present');
    if (!(await page.call<boolean>(nodeId, inPage.selectOption, value)))
      throw new BrowserActionError('select-changed', 'the native select no longer has that enabled option');
    const after = nativeSelectOptions(await page.describe(nodeId, -1));
    // Compares the whole list as text, order included, so an option added, removed or moved by the
    // page's own handlers counts as a change.
    if (JSON.stringify(after) !== JSON.stringify(options))
      throw new BrowserActionError('select-changed', 'the options changed while selecting; take a new snapshot', true);
    // Read last, because a handler of the page may have put another option in place of the chosen
    // one.
    if ((await page.call<string | null>(nodeId, inPage.readSelected)) !== value)
      throw new BrowserActionError(
        'select-unverified',
        'the requested option did not become the final selected value',
        true,
      );
  }

  /**
   * Gives focus once, then writes the text and waits for it to show, up to three times. If
   * `fillField` answers false, the next attempt follows without a wait.
   */
  async #fill(page: AgentPage, element: Element, text: string): Promise<void> {
    await this.#giveFocus(page, element);
    for (let attempt = 0; attempt < TYPING_ATTEMPTS; attempt++) {
      const isField = await page.call<boolean>(element.nodeId, inPage.fillField, text);
      const isThere = async () => {
        const value = await page.call<string | null>(element.nodeId, inPage.readField);
        // On null there is nothing to compare, and the text is taken as arrived.
        return value === null || isSameText(value, text);
      };
      if (isField && (await becomes(page, TYPING_MS, isThere))) return;
    }
    throw new BrowserActionError(
      'not-typed',
      `the text did not reach ${element.ref} (the page kept losing focus); check the field and try again`,
      true,
    );
  }

  /** Some fields are there only once they have been pressed. */
  async #giveFocus(page: AgentPage, element: Element): Promise<void> {
    // An element that has the focus already is spared the click and whatever that click would do.
    if (await page.call<boolean>(element.nodeId, inPage.hasFocus)) return;
    await this.#input.click(page, await pointOf(page, element));
    // Needed after the click too, since the page may have put the focus elsewhere.
    await page.call(element.nodeId, inPage.focusElement);
  }
}

/**
 * `pressKey` calls this first, so an unknown name fails before the page is asked anything.
 */
function keyOf(name: string) {
  const key = KEYS.get(name);
  if (!key) throw new BrowserActionError('bad-key', `cannot press ${JSON.stringify(name)}`);
  return key;
}

const keyLost = () =>
  new BrowserActionError(
    'input-not-delivered',
    'this page did not report the press, so the action did not complete; try again',
  );

/**
 * Puts the element's recorded name before the words the page gives: name `Pay now` and words `Go`
 * become `Pay now Go`, which is refused on a button. Null words stay null, and `assertNotManual`
 * refuses those as unverifiable.
 */
async function guard(page: AgentPage, element: Element | undefined, strict: boolean): Promise<void> {
  const words = await page.call<ActivationWords | null>(element?.nodeId, inPage.readActivationWords);
  const name = element?.record.name ?? '';
  assertNotManual(words && { ...words, words: `${name} ${words.words}` }, strict);
}

/**
 * The variants are told apart by their keys, so a new one needs a key of its own and a branch in
 * `pointOf`; otherwise it ends as a stale ref.
 */
type Place = Point | { missing: true } | { hidden: true } | { cover: string };

async function pointOf(page: AgentPage, element: Element): Promise<Point>;
/**
 * With `required` false, a covered, hidden or missing element gives undefined where the other form
 * throws.
 */
async function pointOf(page: AgentPage, element: Element, required: false): Promise<Point | undefined>;
async function pointOf(page: AgentPage, { ref, nodeId }: Element, required = true): Promise<Point | undefined> {
  const place = await page.call<Place>(nodeId, inPage.findPoint);
  if ('x' in place) return place;
  if (!required) return undefined;
  if ('cover' in place)
    throw new BrowserActionError(
      'element-covered',
      `${ref} lies under another element (${place.cover}); close or move what covers it, then take a new browser_snapshot`,
    );
  if ('hidden' in place)
    throw new BrowserActionError('element-hidden', `${ref} is not visible on the page; take a new browser_snapshot`);
  throw new BrowserActionError('stale-ref', `ref ${ref} is no longer on the page; take a new browser_snapshot`);
}

/**
 * Tests at least once and looks at the clock only after a failed test, so a slow test can overrun
 * the limit. Aborting the page's signal rejects the pause and ends the loop early.
 */
async function becomes({ signal }: AgentPage, withinMs: number, test: () => Promise<boolean>): Promise<boolean> {
  const deadline = performance.now() + withinMs;
  for (;;) {
    if (await test()) return true;
    if (performance.now() > deadline) return false;
    await sleep(50, undefined, { signal });
  }
}

/** Fields put marks between the characters of numbers and dates. */
function isSameText(value: string, text: string): boolean {
  const plain = (of: string) => of.normalize().replaceAll(/\s+/g, ' ').trim();
  const bare = (of: string) => plain(of).replaceAll(/[^\p{L}\p{N}]/gu, '');
  // `1234` typed into a field that shows `1,234` matches, as both come down to 1234. Text made of
  // marks alone has to match in its plain form, or any two such texts would be equal.
  return plain(value) === plain(text) || (bare(text) !== '' && bare(value) === bare(text));
}

function shownElement({ ref, record }: Element, attributes: ReadonlyMap<string, string>): ActionElement {
  const [role, name] = [record.role.slice(0, 256), record.name.slice(0, 256)];
  const redacted = isRedacted(attributes, record);
  return { ref, role, name: redacted ? '' : name, redacted };
}
