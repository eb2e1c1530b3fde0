// Channels of onboarding proposals and the tour.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}
