// What agents do in pages, one action at a time. Each has the page for itself as long as its lease and the user allow, and
// leaves it as soon as either ends.
import {
  type BrowserActionContext,
  BrowserActionError,
  type BrowserGuest,
  type BrowserTabAuthority,
} from '../contracts.ts';
import { browserOrigin } from '../tabs/browser-origin.ts';
import { browserControlLifecycle } from '../tabs/control-lifecycle.ts';
import type { BrowserUploadDestination } from '../uploads/upload-selection.ts';
import type { AccessibilityNode } from './accessibility.ts';
import { AgentPage } from './agent-page.ts';
import { ElementActions } from './element-actions.ts';
import { readFrameOrigins } from './frame-origins.ts';
import { LayoutLeases } from './layout-leases.ts';
import { loadApprovedPage } from './load-page.ts';
import { NavigationGate } from './navigation-gate.ts';
import { NavigationWatch } from './navigation-watch.ts';
import { detectBrowserChallenge, untilReadable } from './page-content.ts';
import { nextFrame } from './page-functions.ts';
import { type InputTabs, PageInput } from './page-input.ts';
import { PageSessions } from './page-session.ts';
import { readableText } from './readable-text.ts';
import { BrowserRefTable } from './ref-table.ts';
import { renderSnapshot } from './render-snapshot.ts';
import { nativeSelectOptions, type SelectOption } from './select-options.ts';
import { takePicture } from './take-picture.ts';
import type { BrowserActions } from './types.ts';
import { FileUploads } from './upload-files.ts';
import { waitForText } from './wait-for-text.ts';

const NAVIGATION_MS = 15_000;
const MAX_ROUNDS = 4;
/**
 * Each list costs a command of its own, so a snapshot reads the options of a limited number.
 */
const MAX_SELECTS = 12;
const MAX_OPTION_LABEL = 200;

export interface BrowserActionsNeeds {
  readonly tabs: InputTabs & Pick<BrowserTabAuthority, 'setAgentTabAwake' | 'grantBrowserPopupAuthority'>;
  /** The user's choice. None when he cancels. */
  readonly pickFiles: (destination: BrowserUploadDestination) => Promise<readonly string[]>;
}

interface Driving {
  readonly onlyOrigin?: string;
  /** What is only read can be read in a page that draws nothing. */
  readonly isBlind?: boolean;
}

/**
 * The tables made here are shared by all actions of the returned object. That is what lets a click
 * use a ref that an earlier snapshot gave out, so a second instance would not know the refs of the
 * first.
 */
export function createBrowserActions({ tabs, pickFiles }: BrowserActionsNeeds): BrowserActions {
  const refs = new BrowserRefTable();
  // Remembers which guests already have the listener that clears their refs, without keeping a
  // closed guest alive.
  const named = new WeakSet<BrowserGuest>();
  const sessions = new PageSessions();
  const layout = new LayoutLeases((guestId, awake) => tabs.setAgentTabAwake(guestId, awake));
  const uploads = new FileUploads(pickFiles);
  // `navigating` is handed over so that element actions can wait for the page change that they
  // cause.
  const elements = new ElementActions(new PageInput(tabs), navigating);

  // The frame around each action: it ties a signal to the lease and the guest, sets up the gate
  // for navigations, asks about the page's present site, attaches the session, and only then lets
  // `work` run under a layout lease. The order matters, because nothing is sent to a page on
  // another site before the user was asked.
  async function drive<T>(
    context: BrowserActionContext,
    work: (page: AgentPage) => Promise<T>,
    { onlyOrigin, isBlind = false }: Driving = {},
  ): Promise<T> {
    const { tab, authorizeSite } = context;
    const { guest } = tab;
    if (!guest) throw new BrowserActionError('tab-gone', 'the tab was closed');
    const lifecycle = browserControlLifecycle(context, guest, (listener) => guest.on('destroyed', listener));
    const { signal } = lifecycle;
    try {
      // Disposed on leaving the `try` block, thus before `catch` and `finally` run, so the gate
      // lasts no longer than the action.
      using gate = new NavigationGate(guest, {
        signal,
        // In a tab of the user, each call is decided about for the page that it finds.
        authorize: async (url, asking) => authorizeSite?.(url, asking),
        isUsers: () => tab.controlMode === 'human-paused',
        ...(onlyOrigin !== undefined && { onlyOrigin }),
      });
      // A navigation leaves the present page anyway and brings its own approved origin. Any other
      // action needs consent for where the page is now.
      if (onlyOrigin === undefined && isElsewhere(context)) await gate.admit(guest.url());
      const session = await sessions.attach(guest, signal);
      const page = new AgentPage({ tab, guest, session, signal, refs, gate });
      // Checked before the layout lease, since a page held by a dialog would not answer the
      // question for its next frame.
      page.assertNoDialog();
      if (authorizeSite && context.openSitePopup) tabs.grantBrowserPopupAuthority(context);
      const frame = { expression: nextFrame, awaitPromise: true, returnByValue: true };
      const laidOut = async () => (await session.send('Runtime.evaluate', frame)).result.value === true;
      return await layout.run({ guest, signal, laidOut, isBlind, run: () => work(page) });
    } catch (error) {
      // If the user takes over during a command, the command's own failure is dropped and the
      // caller gets the reason of the abort.
      signal.throwIfAborted(); // why it was stopped says more than what failed then
      throw error;
    } finally {
      lifecycle.stop();
    }
  }

  // The watch has to exist before `work` starts, or a navigation that a click sets off at once
  // would go unseen. The result is held back until the navigation has its outcome, and `work` can
  // ask meanwhile whether one was requested. If `work` throws, nothing is waited for.
  async function navigating<T>(page: AgentPage, work: (isLeaving: () => boolean) => Promise<T>): Promise<T> {
    const { id } = await page.mainFrame();
    using watch = new NavigationWatch(page.guest, page.session, id);
    const result = await work(() => watch.requested);
    await watch.outcome(page.signal, NAVIGATION_MS, page.gate);
    return result;
  }

  /** Nothing is told of a page that has come meanwhile, unless the user lets the agent go there. */
  const read = <T>(context: BrowserActionContext, work: (page: AgentPage) => Promise<T>, isBlind = true) =>
    drive(
      context,
      async (page) => {
        const { guest, gate, signal } = page;
        // The origin is checked after reading. If the page went from one site to another
        // meanwhile, the result is thrown away, the user is asked, and the next round reads anew.
        // Consent has to bring `agentOrigin` up to date, otherwise the rounds run out.
        for (let round = 0; round < MAX_ROUNDS; round++) {
          if (guest.loading()) await untilReadable(page, signal);
          const result = await work(page);
          if (!isElsewhere(context)) return result;
          await gate.admit(guest.url());
        }
        throw new BrowserActionError('document-changed', 'the page keeps leaving for other sites; try again');
      },
      { isBlind },
    );

  return {
    // Attaches the session ahead of an action. It needs no lease and reads nothing from the page.
    async prepare({ guest }, signal) {
      if (!guest) throw new BrowserActionError('tab-gone', 'the tab was closed');
      await sessions.attach(guest, signal);
    },
    navigate: (context, url, approvedOrigin) =>
      drive(
        context,
        async (page) => {
          const { guest, signal, gate } = page;
          // Loading, readability and the search for a challenge build on each other: a document
          // that is not there yet has no content to judge.
          await loadApprovedPage({ guest, url, approvedOrigin, signal, gate });
          await untilReadable(page, signal);
          const challenge = await detectBrowserChallenge(page, guest.title(), signal);
          return { url: guest.url(), title: guest.title(), ...(challenge !== undefined && { challenge }) };
        },
        { onlyOrigin: approvedOrigin, isBlind: true },
      ),
    snapshot: (context, options = {}) =>
      read(context, async (page) => {
        const { tab, guest } = page;
        // Read before the tree. Should the document change in between, the new refs carry the old
        // `loaderId`, and `resolve` refuses them instead of acting in the wrong document.
        const { loaderId } = await page.mainFrame();
        const nodes = await page.tree();
        const selectOptions = await readSelects(page, nodes);
        const frameOrigins = await readFrameOrigins(page);
        const identity = { pageUrl: guest.url(), loaderId, documentId: tab.documentId };
        // One listener for each guest is enough, however many snapshots follow.
        if (!named.has(guest)) guest.on('destroyed', () => refs.dropTab(tab.handle));
        named.add(guest);
        const rendered = renderSnapshot(refs, tab.handle, identity, nodes, { ...options, selectOptions, frameOrigins });
        return { url: guest.url(), title: guest.title(), ...rendered };
      }),
    readText: (context) => read(context, async (page) => readableText(await page.tree())),
    wait: (context, options) => read(context, (page) => waitForText(page, options)),
    // The one reading action that needs a page that draws, hence the `false`.
    screenshot: (context, options) => read(context, (page) => takePicture(page, options), false),
    // Actions on elements go through `drive` and not `read`: repeating them after a change of site
    // would act twice.
    click: (context, ref, observe) => drive(context, (page) => elements.click(page, ref, observe)),
    type: (context, input, observe) => drive(context, (page) => elements.type(page, input, observe)),
    pressKey: (context, key, ref) => drive(context, (page) => elements.pressKey(page, key, ref)),
    hover: (context, ref) => drive(context, (page) => elements.hover(page, ref)),
    drag: (context, source, target) => drive(context, (page) => elements.drag(page, source, target)),
    async scroll(context, ref, direction, pixels) {
      // Checked before the tab is touched. Fractions and `NaN` fail as well as 0 and 2001.
      const isSound = ['up', 'down', 'left', 'right'].includes(direction) && Number.isInteger(pixels);
      if (!isSound || pixels < 1 || pixels > 2000)
        throw new BrowserActionError('bad-scroll', 'scroll needs a direction and 1 to 2000 pixels');
      await drive(context, (page) => elements.scroll(page, ref, direction, pixels));
    },
    select: (context, ref, value) => drive(context, (page) => elements.select(page, ref, value)),
    upload: (context, ref) => drive(context, (page) => uploads.upload(page, ref)),
  };
}

/** Between two actions a page of the agent goes where it likes. The agent does not go along unasked. */
function isElsewhere({ tab, authorizeSite }: BrowserActionContext): boolean {
  const origin = browserOrigin(tab.guest?.url() ?? '');
  return authorizeSite !== undefined && origin !== null && origin !== tab.agentOrigin;
}

/** Lists that cannot be chosen from by value are shown without their options. */
async function readSelects(
  page: AgentPage,
  nodes: readonly AccessibilityNode[],
): Promise<ReadonlyMap<number, readonly SelectOption[]>> {
  const found = new Map<number, readonly SelectOption[]>();
  const boxes = nodes.filter(({ ignored, role }) => !ignored && role?.value === 'combobox');
  // Nodes without a DOM id fall out here, as there is nothing to describe.
  const ids = boxes.flatMap(({ backendDOMNodeId }) => backendDOMNodeId ?? []);
  // The limit counts comboboxes of any kind, so one that turns out not to be a `SELECT` uses up a
  // place too.
  for (const id of ids.slice(0, MAX_SELECTS)) {
    // Options are descendants of the list, so the whole subtree is fetched.
    const node = await page.describe(id, -1);
    if (node.nodeName !== 'SELECT') continue;
    try {
      const options = nativeSelectOptions(node);
      found.set(
        id,
        options.map((option) => ({ ...option, label: option.label.slice(0, MAX_OPTION_LABEL) })),
      );
    } catch (error) {
      // These two codes only mean that the options stay out. Anything else, such as an abort or an
      // open dialog, ends the snapshot.
      const isUnclear =
        error instanceof BrowserActionError && ['not-native-select', 'ambiguous-select'].includes(error.code);
      if (!isUnclear) throw error;
    }
  }
  return found;
}
