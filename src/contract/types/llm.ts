// Channels of the model catalogue.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
