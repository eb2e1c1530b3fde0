/*
 * Declares a slot by name, with no boot, services or stops.
 */
import type { CompositionModule } from '../module.ts';

export const pluginRuntime: CompositionModule = { name: 'plugin-runtime' };
