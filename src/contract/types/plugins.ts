// Channels of plugins.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
