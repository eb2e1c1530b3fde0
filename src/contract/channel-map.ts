// What travels on each channel. The maps are open: every domain adds its rows in its own file under `types`, and the
// bridge and the main process take their types from the same row. A channel without a row carries unknown values.
import type {
  ALERTS,
  MARKETPLACE,
  OVERLAY_V1,
  PERMISSIONS,
  ROUTINES,
  SETTINGS,
  UI,
  WORK_APPROVALS,
  WORK_BOARD,
} from '../shared/ipc-channels.ts';
import type {
  EVENT_CHANNELS,
  ONE_WAY_CHANNELS,
  SYNCHRONOUS_CHANNELS,
  TWO_WAY_CHANNELS,
  UNUSED_CHANNELS,
} from './channel-kinds.ts';
import type { CHANNELS } from './channels.ts';
import type {} from './types/index.ts';

type Leaves<T> = T extends string ? T : { [K in keyof T]: Leaves<T[K]> }[keyof T];
type Flat =
  | typeof PERMISSIONS
  | typeof WORK_BOARD
  | typeof ROUTINES
  | typeof ALERTS
  | typeof WORK_APPROVALS
  | typeof OVERLAY_V1
  | typeof SETTINGS
  | typeof MARKETPLACE
  | typeof UI;

export type ChannelName =
  | Leaves<typeof CHANNELS>
  | (Flat extends infer T ? (T extends Flat ? Leaves<T> : never) : never);
export type EventChannel = (typeof EVENT_CHANNELS | typeof TWO_WAY_CHANNELS)[number];
export type OneWayChannel = (typeof ONE_WAY_CHANNELS)[number];
export type SynchronousChannel = (typeof SYNCHRONOUS_CHANNELS)[number];
export type RequestChannel = Exclude<
  ChannelName,
  (typeof EVENT_CHANNELS | typeof UNUSED_CHANNELS)[number] | OneWayChannel | SynchronousChannel
>;

/** Rows of requests, one-way messages and synchronous requests: `{ args: [...]; answer: ... }`. */
export interface RequestMap {}
/** Rows of events: the one value that is sent. */
export interface EventMap {}

type Row<C> = C extends keyof RequestMap ? RequestMap[C] : { args: unknown[]; answer: unknown };
export type ArgsOf<C> = Row<C> extends { args: infer A extends unknown[] } ? A : never;
export type AnswerOf<C> = Row<C> extends { answer: infer A } ? A : never;
export type PayloadOf<C> = C extends keyof EventMap ? EventMap[C] : unknown;

// A row whose name is in no table, or of another kind, would never be used: it is a compile error here, by its name.
type MisspeltRequest = Exclude<keyof RequestMap, Exclude<ChannelName, (typeof EVENT_CHANNELS)[number]>>;
type MisspeltEvent = Exclude<keyof EventMap, EventChannel>;
export const noMisspeltRequest: [MisspeltRequest] extends [never] ? true : MisspeltRequest = true;
export const noMisspeltEvent: [MisspeltEvent] extends [never] ? true : MisspeltEvent = true;
