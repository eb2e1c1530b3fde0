// A page in the hands of an agent, for the time of one action. Nothing is sent any more once the agent has lost it.
import { setTimeout as sleep } from 'node:timers/promises';
import { untilAborted } from '../../tool-execution/until-aborted.ts';
import { BrowserActionError, type BrowserGuest, type BrowserTabRecord } from '../contracts.ts';
import type { AccessibilityNode } from './accessibility.ts';
import { readAccessibilityTree } from './accessibility.ts';
import { attributesOf, type DomNode } from './dom-node.ts';
import type { NavigationGate } from './navigation-gate.ts';
import type { PageSession } from './page-session.ts';
import { type BrowserRefTable, type ElementRecord, pageUrlOf } from './ref-table.ts';

const WORLD = 'qor-agent';
const COMMAND_MS = 10_000;

/**
 * A reload keeps the URL but brings another `loaderId`, which is how `resolve` tells two documents
 * at one address apart.
 */
export interface MainFrame {
  readonly id: string;
  readonly loaderId: string;
}

export interface Element {
  readonly ref: string;
  readonly nodeId: number;
  readonly record: ElementRecord;
}

export interface AgentPageNeeds {
  readonly tab: BrowserTabRecord;
  readonly guest: BrowserGuest;
  readonly session: PageSession;
  readonly signal: AbortSignal;
  readonly refs: BrowserRefTable;
  readonly gate: NavigationGate;
}

export class AgentPage {
  readonly tab: BrowserTabRecord;
  readonly guest: BrowserGuest;
  readonly signal: AbortSignal;
  readonly refs: BrowserRefTable;
  readonly session: PageSession;
  readonly gate: NavigationGate;

  constructor({ tab, guest, session, signal, refs, gate }: AgentPageNeeds) {
    this.gate = gate;
    this.tab = tab;
    this.guest = guest;
    this.session = session;
    this.signal = signal;
    this.refs = refs;
  }

  /** A page that asks the user something answers nothing else. Then this says so instead of waiting. */
  async send(method: string, params?: object, timeoutMs = COMMAND_MS): Promise<any> {
    this.signal.throwIfAborted();
    this.assertNoDialog();
    // Aborted in the `finally` below, so that the timer does not outlive an answer that came
    // early.
    const ending = new AbortController();
    const late = sleep(timeoutMs, 'late' as const, { signal: ending.signal });
    const asked = Promise.withResolvers<never>();
    // Listening starts before the command goes out; a dialog that the command itself opens would
    // otherwise be missed.
    const leave = this.session.onEvent((event) => {
      if (event !== 'Page.javascriptDialogOpening') return;
      // The check reads `session.dialog`, so it waits one microtask until the other synchronous
      // listeners of this event have run, whatever their order.
      queueMicrotask(() => {
        try {
          // An `Input.` command has already reached the page when its dialog opens: a click on a
          // button that calls `alert` did press it. The error then says that the action may have
          // happened.
          this.assertNoDialog(method.startsWith('Input.'));
        } catch (error) {
          asked.reject(error as Error);
        }
      });
    });
    try {
      const sent = this.session.send(method, params);
      // Whichever comes first decides: the answer, the time limit, a dialog or the abort.
      const answer = await untilAborted(this.signal, Promise.race([sent, late, asked.promise]));
      if (answer !== 'late') return answer;
      throw new BrowserActionError(
        'input-not-delivered',
        'the page did not answer in time, so the action did not complete; close and reopen the page if this keeps happening',
        method.startsWith('Input.'),
      );
    } finally {
      leave();
      ending.abort();
      // If `session.send` throws at once, the race never takes over these two promises, and the
      // aborted timer would end as an unhandled rejection.
      late.catch(() => {});
      asked.promise.catch(() => {});
    }
  }

  async mainFrame(): Promise<MainFrame> {
    const { frameTree } = await this.send('Page.getFrameTree');
    return frameTree.frame;
  }

  tree(): Promise<readonly AccessibilityNode[]> {
    // Passes itself and not its session, so that reading the tree keeps the time limit and the
    // dialog check of `send`.
    return readAccessibilityTree(this);
  }

  async attributes(nodeId: number): Promise<ReadonlyMap<string, string>> {
    return attributesOf(await this.describe(nodeId));
  }

  /**
   * Depth 0 gives the node alone, -1 its whole subtree, as the options of a list need.
   */
  async describe(nodeId: number, depth = 0): Promise<DomNode> {
    const { node } = await this.send('DOM.describeNode', { backendNodeId: nodeId, depth });
    return node;
  }

  /** Without an element, `this` is the world itself. */
  async call<T>(nodeId: number | undefined, functionDeclaration: string, ...values: unknown[]): Promise<T> {
    const { id: frameId } = await this.mainFrame();
    // An isolated world shares the page's DOM but not its globals, so scripts of the page that
    // replace built-ins do not change what the function sees. It is asked for on each call,
    // because a navigation ends the previous one.
    const { executionContextId } = await this.send('Page.createIsolatedWorld', { frameId, worldName: WORLD });
    const object =
      nodeId === undefined
        ? undefined
        : (await this.send('DOM.resolveNode', { backendNodeId: nodeId, executionContextId })).object;
    try {
      // Arguments and result travel as JSON values, so neither can be a live object of the page. A
      // promise is awaited first.
      const { result, exceptionDetails } = await this.send('Runtime.callFunctionOn', {
        functionDeclaration,
        arguments: values.map((value) => ({ value })),
        returnByValue: true,
        awaitPromise: true,
        ...(object ? { objectId: object.objectId } : { executionContextId }),
      });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value as T;
    } finally {
      // Goes past `send`, which would throw after an abort or during a dialog and so replace the
      // real outcome. A failure does not matter, since a navigation drops the object anyway.
      if (object) this.session.send('Runtime.releaseObject', { objectId: object.objectId }).catch(() => {});
    }
  }

  /** The element that the agent means, as long as it is still the one it was. */
  async resolve(ref: string): Promise<Element> {
    const record = this.refs.get(ref);
    // Covers both a ref that was never given out and one that belongs to another tab.
    if (record?.tabId !== this.tab.handle)
      throw new BrowserActionError(
        'unknown-ref',
        `ref ${ref} is not from this tab; take a browser_snapshot of it first`,
      );
    if (record.pageUrl !== pageUrlOf(this.guest.url()))
      throw stale(`ref ${ref} is stale: the tab has navigated since the snapshot; take a new browser_snapshot`);
    const { loaderId } = await this.mainFrame();
    // An identity that was not recorded cannot be compared, so it does not count against the ref.
    const isOfDocument =
      (record.loaderId === undefined || record.loaderId === loaderId) &&
      (record.documentId === undefined || record.documentId === this.tab.documentId);
    if (!isOfDocument) throw stale(`ref ${ref} belongs to a previous document; take a new browser_snapshot`);

    const isMeant = ({ ignored, role, name }: AccessibilityNode) =>
      !ignored && role?.value === record.role && (name?.value ?? '') === record.name;
    // The same node with another role or name is no longer what the agent saw: a button that went
    // from "Save" to "Delete" must not be pressed under the old ref.
    const known = await this.#accessibilityOf(record.backendNodeId);
    if (known && isMeant(known)) return { ref, nodeId: record.backendNodeId, record };
    // A page that renders anew replaces its nodes. If exactly one node has the old role and name,
    // the ref moves on to it, and later actions start from that node.
    const [renewed, ...others] = (await this.tree()).filter((node) => isMeant(node) && node.backendDOMNodeId);
    // Of several that look alike, nobody can say which one was meant.
    if (renewed?.backendDOMNodeId !== undefined && others.length === 0) {
      this.refs.rebind(ref, renewed.backendDOMNodeId);
      return { ref, nodeId: renewed.backendDOMNodeId, record };
    }
    // An empty name stays empty, so the message then names the role alone, without a pair of
    // quotes.
    const name = record.name && ` "${record.name.slice(0, 200)}"`;
    throw stale(
      `ref ${ref} is stale: the ${record.role.slice(0, 200)}${name} it named is no longer on the page; take a new browser_snapshot`,
    );
  }

  async #accessibilityOf(backendNodeId: number): Promise<AccessibilityNode | undefined> {
    const query = { backendNodeId, fetchRelatives: false };
    const answer = await this.send('Accessibility.getPartialAXTree', query).catch((error: unknown) => {
      // Time limits, dialogs and aborts must end the action. Only other failures count as a
      // missing node, after which `resolve` searches the whole tree.
      if (error instanceof BrowserActionError || this.signal.aborted) throw error;
      return undefined; // there is no such node any more
    });
    return answer?.nodes[0];
  }

  assertNoDialog(mayHaveActed = false): void {
    const { dialog } = this.session;
    if (!dialog) return;
    // Quoting as JSON escapes line breaks, so the page's own words stay recognisable as a
    // quotation within one line.
    const message = JSON.stringify(dialog.message.slice(0, 200));
    throw new BrowserActionError(
      'dialog-open',
      `the page waits for the user to answer its ${dialog.type} dialog ${message}; ask the user, then take a new browser_snapshot`,
      mayHaveActed,
    );
  }
}

const stale = (message: string) => new BrowserActionError('stale-ref', message);
