// The typed commands and events of the browser's DevTools protocol. The package that carries them does not list this
// file among its entry points, hence the path. Types alone: nothing of it runs.
export type { Protocol } from '../../node_modules/playwright-core/types/protocol.js';
