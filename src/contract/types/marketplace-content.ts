// Channels of installed content.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
