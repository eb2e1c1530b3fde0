// Channels of persona prompts.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
