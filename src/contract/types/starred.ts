// Channels of starred messages.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
