// Channels of agents and skills.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
