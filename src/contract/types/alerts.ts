// Channels of alerts.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
