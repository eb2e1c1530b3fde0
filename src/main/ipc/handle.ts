import type {
  AnswerOf,
  ArgsOf,
  EventChannel,
  OneWayChannel,
  PayloadOf,
  RequestChannel,
  SynchronousChannel,
} from '../../contract/channel-map.ts';
import { requiresGesture } from '../../contract/app-contract.ts';
import { type IpcFailure, UNAUTHORIZED_FRAME_RESULT } from '../../contract/ipc-result.ts';
import {
  hasUserKeyboardIntent,
  hasUserKeyboardIntentPayload,
  USER_KEYBOARD_REQUIRED,
} from '../../shared/chat-origin.ts';
import { auditRefusedChannel, isAppWindowSender, isFloatingDockSender } from './guards.ts';
import type { MessageSender, Messages, MessageWindow } from './messages.ts';

/** "host": the application's windows. "main": the main window alone. "chrome": also pages that draw a title bar of ours. */
export type SenderClass = 'host' | 'main' | 'dock' | 'host+dock' | 'chrome';

/** Where the proof of the user's gesture travels: in a field of the first argument, or as the last argument. */
export type IntentPlace = 'none' | 'payload' | 'intentToken' | 'last';

export interface Admission {
  readonly senders?: SenderClass;
  readonly intent?: IntentPlace;
  /** Answered to a sender that may not ask. */
  readonly refusal?: unknown;
  /** A missing gesture leaves an audit record too. */
  readonly auditIntent?: boolean;
}

type Answer<C> = AnswerOf<C> | IpcFailure;
// Looked up by channel instead of computed from it: so the compiler knows the literal values that a handler answers with.
type Handlers = {
  [C in RequestChannel]: (sender: MessageSender, ...args: ArgsOf<C>) => Answer<C> | Promise<Answer<C>>;
};
type SyncHandlers = { [C in SynchronousChannel]: (sender: MessageSender, ...args: ArgsOf<C>) => Answer<C> };

export interface Ipc {
  /** The one way to answer a request. Nothing of the handler runs, and no argument is read, before the sender is known. */
  readonly handle: <C extends RequestChannel>(channel: C, admission: Admission, answer: Handlers[C]) => void;
  /** For messages that nobody waits on. */
  readonly listen: <C extends OneWayChannel>(
    channel: C,
    admission: Pick<Admission, 'senders'>,
    listener: (sender: MessageSender, ...args: ArgsOf<C>) => void,
  ) => () => void;
  /** The window stands still until this answers. */
  readonly handleSync: <C extends SynchronousChannel>(
    channel: C,
    admission: Pick<Admission, 'senders' | 'refusal'>,
    answer: SyncHandlers[C],
  ) => void;
}

export interface IpcNeeds {
  readonly messages: Messages;
  readonly getMainWindow: () => MessageWindow | undefined;
  readonly getAppWindows: () => readonly MessageWindow[];
  readonly isTrustedChrome?: (sender: MessageSender) => boolean;
  readonly auditLogger: Parameters<typeof auditRefusedChannel>[0];
}

export function createIpc(needs: IpcNeeds): Ipc {
  const { messages, auditLogger } = needs;
  const handled = new Set<string>();

  const admits = (senders: SenderClass, sender: MessageSender): boolean => {
    const isHost = isAppWindowSender(sender, needs);
    switch (senders) {
      case 'host':
        return isHost;
      case 'main':
        return isHost && needs.getMainWindow()?.contents.id === sender.contents.id;
      case 'dock':
        return isFloatingDockSender(sender);
      case 'host+dock':
        return isHost || isFloatingDockSender(sender);
      case 'chrome':
        return isHost || needs.isTrustedChrome?.(sender) === true;
    }
  };

  const claim = (channel: string): void => {
    if (handled.has(channel)) throw new Error(`ipc: ${channel} already has a handler`);
    handled.add(channel);
  };

  return {
    handle(channel, admission, answer) {
      const { senders = 'host', intent = 'none', refusal = UNAUTHORIZED_FRAME_RESULT, auditIntent } = admission;
      if (intent === 'none' && requiresGesture(channel))
        throw new Error(`ipc: ${channel} needs a gesture to be checked`);
      claim(channel);
      messages.handle(channel, (sender, ...args) => {
        if (!admits(senders, sender)) {
          auditRefusedChannel(auditLogger, channel, sender);
          return refusal;
        }
        if (!carriesIntent(intent, args)) {
          if (auditIntent) auditRefusedChannel(auditLogger, channel, sender, USER_KEYBOARD_REQUIRED.error);
          return USER_KEYBOARD_REQUIRED;
        }
        return answer(sender, ...(args as ArgsOf<typeof channel>));
      });
    },

    listen(channel, { senders = 'host' }, listener) {
      return messages.on(channel, (sender, ...args) => {
        if (admits(senders, sender)) listener(sender, ...(args as ArgsOf<typeof channel>));
        else auditRefusedChannel(auditLogger, channel, sender);
      });
    },

    handleSync(channel, { senders = 'host', refusal = UNAUTHORIZED_FRAME_RESULT }, answer) {
      claim(channel);
      messages.handleSync(channel, (sender, ...args) => {
        if (admits(senders, sender)) return answer(sender, ...(args as ArgsOf<typeof channel>));
        auditRefusedChannel(auditLogger, channel, sender);
        return refusal;
      });
    },
  };
}

function carriesIntent(place: IntentPlace, args: unknown[]): boolean {
  switch (place) {
    case 'none':
      return true;
    case 'payload':
      return hasUserKeyboardIntentPayload(args[0]);
    case 'intentToken':
      return hasUserKeyboardIntent((args[0] as { intentToken?: unknown } | undefined)?.intentToken);
    case 'last':
      return hasUserKeyboardIntent(args.at(-1));
  }
}

/** Sends an event to one window or to several. A window that is gone is skipped. */
export function emit<C extends EventChannel>(
  to: MessageWindow | readonly (MessageWindow | undefined)[] | undefined,
  channel: C,
  payload: PayloadOf<C>,
): void {
  for (const window of Array.isArray(to) ? to : [to]) {
    if (window && !window.contents.destroyed) window.contents.send(channel, payload);
  }
}
