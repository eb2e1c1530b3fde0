// Channels of the main chat and its groups.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
