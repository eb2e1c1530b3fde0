// Channels of the permission judge.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
