// Channels of sharing over a private network.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
