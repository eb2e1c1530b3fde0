// Channels of memory.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
