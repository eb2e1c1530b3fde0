// Channels of feedback.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
