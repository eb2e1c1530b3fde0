/*
 * Holds a place in the boot order under its name; it builds and stops nothing.
 */
import type { CompositionModule } from '../module.ts';

export const installerEgress: CompositionModule = { name: 'installer-egress' };
