// Channels of terminals.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
