// Channels of the goal of a session.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
