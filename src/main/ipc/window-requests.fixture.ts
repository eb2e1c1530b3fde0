/*
 * Gives tests two windows and a working set of request handlers without a real application.
 * Domains register through `context`, which puts their handlers into the `answers` map by channel.
 * `ask` and `askRaw` then call them as a window would, and whatever is sent back to a window ends
 * up in its `heard` list. File dialogs answer with whatever path the test has put into
 * `dialogs.answer`.
 */
import type { AnswerOf, ArgsOf, RequestChannel } from '../../contract/channel-map.ts';
import type { IpcFailure } from '../../contract/ipc-result.ts';
import { createIpc, type Ipc } from './handle.ts';
import type { MessageSender } from './messages.ts';

// Two windows of the application, as a domain sees them: what they ask, what they are told, and where a dialog of theirs
// leads.

type Answer<C> = AnswerOf<C> | IpcFailure;

export interface TestWindow {
  readonly contents: MessageSender['contents'];
  readonly heard: { channel: string; payload: unknown }[];
  /** What the user answers to the next dialogs; nothing when they cancel. */
  readonly dialogs: {
    answer: string | undefined;
    asked: object[];
    saveFile(question: { title: string; path: string }): Promise<string | undefined>;
    openFiles(): Promise<string[]>;
  };
}

export function openTestWindows() {
  const [main, second] = [makeWindow(1), makeWindow(2)] as const;
  const audit: { type: string; sessionId: string; input: string }[] = [];
  // The rows are kept in `audit` for the test to read. There is nothing to write out, so `flush`
  // is done at once.
  const auditLogger = { log: (row: object) => void audit.push(row as (typeof audit)[number]), flush: async () => {} };
  const answers = new Map<string, (sender: MessageSender, ...args: unknown[]) => unknown>();
  const windows = { getMainWindow: () => main, getAppWindows: () => [main, second] };
  const add = (channel: string, answer: (sender: MessageSender, ...args: any[]) => unknown) =>
    void answers.set(channel, answer);
  // Ordinary and synchronous handlers land in the same map, where a second one for a channel
  // replaces the first. `on` ignores its listener and returns an unsubscribe function that does
  // nothing.
  const messages = { handle: add, handleSync: add, on: () => () => {} };
  const ipc: Ipc = createIpc({ messages, ...windows, auditLogger });

  // A test can ask as the second window through `from`, or as an inner frame with `isMain` false.
  // Being async, this turns a throw in a handler, and a channel that nobody registered, into a
  // rejection.
  const askRaw = async (channel: string, args: readonly unknown[], from = main, isMain = true) => {
    const frame = { isMain, url: 'isolated-app://abc/renderer/index.html' };
    return answers.get(channel)!({ contents: from.contents, frame }, ...args);
  };
  return {
    main,
    second,
    audit,
    /** For the registration of a domain. */
    context: { ...ipc, ...windows, auditLogger, desktop: { getAppWindows: () => [main, second] } },
    // Asks from the main window's top frame, with the channel's own types for arguments and
    // answer.
    ask: <C extends RequestChannel>(channel: C, ...args: ArgsOf<C>) => askRaw(channel, args) as Promise<Answer<C>>,
    /** For requests that no typed window could make. */
    askRaw,
    channels: () => [...answers.keys()],
  };
}

function makeWindow(id: number): TestWindow {
  const heard: TestWindow['heard'] = [];
  // The clone fixes the payload as it was when sent, so later changes to the object do not reach
  // `heard`. It also throws on what cannot be cloned, such as a function.
  const send = (channel: string, payload: unknown) => void heard.push({ channel, payload: structuredClone(payload) });
  const dialogs: TestWindow['dialogs'] = {
    answer: undefined,
    asked: [],
    async saveFile(question) {
      dialogs.asked.push(question);
      // Read at the time of the call, so a test may change the answer between two dialogs.
      return dialogs.answer;
    },
    // Cancelling gives an empty list here, where `saveFile` gives undefined. These calls are not
    // noted in `asked`.
    openFiles: async () => (dialogs.answer === undefined ? [] : [dialogs.answer]),
  };
  return { contents: { id, kind: 'window', destroyed: false, send }, heard, dialogs };
}
