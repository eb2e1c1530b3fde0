// Channels of watching a private network.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
