// Channels of attachments.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
