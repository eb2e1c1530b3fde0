// Channels of remote agents.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
