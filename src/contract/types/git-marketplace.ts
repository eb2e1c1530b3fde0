// Channels of marketplace sources, packages and updates.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
