// Channels of the document engine.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
