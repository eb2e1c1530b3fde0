// Channels of routines.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
