// Channels of the work board.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
