// Channels of document previews and observation.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
