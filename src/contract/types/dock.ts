// Channels of the floating dock.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
