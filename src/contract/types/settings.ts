// Channels of settings.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
