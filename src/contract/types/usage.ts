// Channels of usage and cost.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
