// Channels of workspace roots and files.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
