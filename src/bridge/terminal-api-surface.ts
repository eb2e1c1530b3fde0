/*
 * Forwards a page's terminal calls to the terminal channels and filters the events that come back.
 * Where a call adds values to a session ref, both travel in one object. The three subscriptions
 * share one helper that parses the payload and checks its lane before the page's handler runs;
 * they differ only in channel, parser and error text.
 */
import type { EventChannel, PayloadOf } from '../contract/channel-map.ts';
import { CHANNELS } from '../contract/app-contract.ts';
import {
  parseTerminalControlEvent,
  parseTerminalDataEvent,
  parseTerminalExitEvent,
  type TerminalControlAction,
  type TerminalSessionRef,
  type TerminalSpawnRequest,
} from '../shared/terminal-session.ts';
import type { Channels } from './channels.ts';

const { terminal } = CHANNELS;

/** The user's terminals. Those in which agents type are shown in no window. */
export const buildTerminalApiSurface = ({ invoke, subscribe }: Channels) => {
  const follow = <C extends EventChannel, T extends TerminalSessionRef>(
    channel: C,
    parse: (payload: PayloadOf<C>) => T | undefined,
    refusal: string,
    handler: (event: T) => void,
  ) =>
    subscribe(channel, (payload) => {
      const event = parse(payload);
      // A refused payload is undefined, so its lane is undefined too and this one test catches
      // both a malformed event and a lane other than manual. Both give the same error, and the
      // handler is not called.
      if (event?.lane !== 'manual') throw new Error(refusal);
      handler(event);
    });

  return {
    spawn: (request: TerminalSpawnRequest) => invoke(terminal.spawn, request),
    // data must stand after the spread: a ref that carries data "other" at run time, with the
    // argument "ls", sends "ls". The same order protects the added values in resize, getBlock and
    // control.
    input: (ref: TerminalSessionRef, data: string) => invoke(terminal.input, { ...ref, data }),
    resize: (ref: TerminalSessionRef, cols: number, rows: number) => invoke(terminal.resize, { ...ref, cols, rows }),
    // Names the tab alone, so unlike input or resize the request is not tied to one
    // terminalSessionId.
    kill: (tabId: string) => invoke(terminal.kill, { tabId }),
    preview: (tabId: string) => invoke(terminal.preview, { tabId }),
    listBlocks: (ref: TerminalSessionRef) => invoke(terminal.blocks, ref),
    getBlock: (ref: TerminalSessionRef, blockId: number) => invoke(terminal.block, { ...ref, blockId }),
    control: (ref: TerminalSessionRef, action: TerminalControlAction) => invoke(terminal.control, { ...ref, action }),
    listFileReviews: (ref: TerminalSessionRef) => invoke(terminal.fileReviews, ref),
    onData: (handler: (event: NonNullable<ReturnType<typeof parseTerminalDataEvent>>) => void) =>
      follow(terminal.data, parseTerminalDataEvent, 'invalid-terminal-data-event', handler),
    onExit: (handler: (event: NonNullable<ReturnType<typeof parseTerminalExitEvent>>) => void) =>
      follow(terminal.exit, parseTerminalExitEvent, 'invalid-terminal-exit-event', handler),
    onControl: (handler: (event: NonNullable<ReturnType<typeof parseTerminalControlEvent>>) => void) =>
      follow(terminal.controlChanged, parseTerminalControlEvent, 'invalid-terminal-control-event', handler),
  };
};
