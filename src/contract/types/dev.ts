// Channels of development.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
