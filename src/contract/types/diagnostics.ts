// Channels of diagnostics and logs.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
