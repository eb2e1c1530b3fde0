// Channels of side chats.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
