/*
 * Holds a named slot without any boot or stop step.
 */
import type { CompositionModule } from '../module.ts';

export const remoteSurfaces: CompositionModule = { name: 'remote-surfaces' };
