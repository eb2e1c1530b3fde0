// The main process's end of one page's bridge. The binding exists in the bridge's isolated world alone, so the page can
// neither call it nor see it; which frame called is the browser's word.
import { CodedError } from '../shared/coded-error.ts';
import type { FromPage, Orders, ToPage } from './link-messages.ts';
import { wire } from './messages.ts';
import type { TargetSession } from './protocol.ts';
import type { Sender } from './types.ts';

const BINDING = '__qorHost';

interface BridgeNeeds {
  session: TargetSession;
  world: string;
  senderOf: (frameId: string) => Sender | undefined;
  take: (sender: Sender, message: FromPage, reply: (message: ToPage) => void) => void;
}

export class BridgeLink {
  readonly #needs: BridgeNeeds;
  readonly #frames = new Map<number, string>(); // the frame of each bridge's context
  readonly #outbox = new Map<number, string[]>();
  readonly #ordered = new Map<number, PromiseWithResolvers<unknown>>();
  #lastOrder = 0;
  #mainContext: number | undefined;

  constructor(needs: BridgeNeeds) {
    this.#needs = needs;
    const { session, world } = needs;
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const frameId = (context.auxData as { frameId?: string } | undefined)?.frameId;
      if (context.name !== world || !frameId) return;
      this.#frames.set(context.id, frameId);
      if (needs.senderOf(frameId)?.frame.isMain) this.#mainContext = context.id;
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => this.#forget(executionContextId));
    const forgetAll = () => [...this.#frames.keys()].forEach((id) => this.#forget(id));
    session.on('Runtime.executionContextsCleared', forgetAll);
    session.onClosed(forgetAll);
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === BINDING) this.#take(payload, executionContextId);
    });
  }

  /** The scripts run at the start of every later document, the page's own end first. */
  async install(pageWorld: string, bridge: string[], runImmediately = false): Promise<void> {
    const { session, world: worldName } = this.#needs;
    const source = bridge.join('\n;');
    await Promise.all([
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: BINDING, executionContextName: worldName }),
      pageWorld && session.send('Page.addScriptToEvaluateOnNewDocument', { source: pageWorld, runImmediately }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName, runImmediately }),
    ]);
  }

  /** Has the layer's script in the page do something, and waits for it. */
  async order<O extends keyof Orders>(
    order: O,
    ...args: Parameters<Orders[O]>
  ): Promise<Awaited<ReturnType<Orders[O]>>> {
    if (this.#mainContext === undefined) throw new CodedError('page-gone', `${order}: the page has closed`);
    const answer = Promise.withResolvers<unknown>();
    const id = ++this.#lastOrder;
    this.#ordered.set(id, answer);
    this.#post(this.#mainContext, ['do', id, order, args]);
    return answer.promise as never;
  }

  /** As with the file dialog, the gesture is spent in the same step. */
  async openPanelWindow(width: number, height: number): Promise<void> {
    const size = JSON.stringify({ width, height, disallowReturnToOpener: true });
    const { exceptionDetails } = await this.#needs.session.send('Runtime.evaluate', {
      expression: `documentPictureInPicture.requestWindow(${size}).then(() => {})`,
      contextId: this.#mainContext,
      userGesture: true,
      awaitPromise: true,
    });
    if (exceptionDetails) throw new CodedError('panel-refused', exceptionDetails.exception?.description);
  }

  /**
   * Opens the file dialog that the bridge has prepared. The browser wants a gesture for it and takes it back as the dialog
   * opens, in the same step, so the page never sees one.
   */
  async pressFileChooser(): Promise<void> {
    const expression = '__qorChooser?.click(); __qorChooser = undefined';
    await this.#needs.session.send('Runtime.evaluate', { expression, contextId: this.#mainContext, userGesture: true });
  }

  send(channel: string, args: unknown[]): void {
    if (this.#mainContext !== undefined) this.#post(this.#mainContext, ['event', channel, args]);
  }

  #forget(contextId: number): void {
    this.#frames.delete(contextId);
    this.#outbox.delete(contextId);
    if (this.#mainContext !== contextId) return;
    this.#mainContext = undefined;
    for (const { reject } of this.#ordered.values()) reject(new CodedError('page-gone', 'The page has closed'));
    this.#ordered.clear();
  }

  #take(payload: string, contextId: number): void {
    const frameId = this.#frames.get(contextId);
    const sender = frameId && this.#needs.senderOf(frameId);
    if (!sender) return; // no frame that we know
    const message = wire.decode(payload) as FromPage;
    if (message[0] === 'done') {
      const [, id, value, error] = message;
      const { resolve, reject } = this.#ordered.get(id) ?? {};
      this.#ordered.delete(id);
      if (error === undefined) resolve?.(value);
      else reject?.(new Error(error));
    } else if (message[0] === 'paths') {
      const [, id, files, count] = message;
      void this.#pathsOf(contextId, files, count).then((paths) => {
        for (const path of paths) if (path) sender.contents.givenPaths.add(path);
        this.#post(contextId, ['answer', id, paths]);
      });
    } else this.#needs.take(sender, message, (answer) => this.#post(contextId, answer));
  }

  // Only the browser knows where a File lies on disk.
  async #pathsOf(contextId: number, files: number, count: number): Promise<string[]> {
    const { session } = this.#needs;
    const paths = Array.from({ length: count }, async (_, at) => {
      const expression = `__qorFiles.get(${Number(files)})[${at}]`;
      const { result } = await session.send('Runtime.evaluate', { expression, contextId });
      const { path } = await session.send('DOM.getFileInfo', { objectId: result.objectId ?? '' });
      return path;
    });
    return Promise.all(paths.map((path) => path.catch(() => '')));
  }

  // One call takes along all that has gathered since the last: thousands of small events cost little more than one.
  #post(contextId: number, message: ToPage): void {
    if (!this.#frames.has(contextId)) return;
    const text = wire.encode(message);
    const waiting = this.#outbox.get(contextId);
    if (waiting) return void waiting.push(text);
    this.#outbox.set(contextId, [text]);
    setImmediate(() => void this.#flush(contextId));
  }

  async #flush(contextId: number): Promise<void> {
    for (let texts; (texts = this.#outbox.get(contextId))?.length;) {
      this.#outbox.set(contextId, []);
      await this.#needs.session
        .send('Runtime.callFunctionOn', {
          functionDeclaration: 'function (text) { __qorReceive(text); }',
          executionContextId: contextId,
          arguments: [{ value: `[${texts.join(',')}]` }],
        })
        .catch(() => {}); // the document was replaced meanwhile, and its bridge with it
    }
    this.#outbox.delete(contextId);
  }
}
