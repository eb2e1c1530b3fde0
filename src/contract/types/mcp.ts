// Channels of MCP servers and the apps they show.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
