// Channels of the documents of the home folder.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
