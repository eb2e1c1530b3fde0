// Channels of the plugin studio.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
