// Channels of browser tabs and the browser workspace.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
