// Channels of the application, its updates and its notices.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
