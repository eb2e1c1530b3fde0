/*
 * Only names its slot; there is nothing to start or stop.
 */
import type { CompositionModule } from '../module.ts';

export const routinesStore: CompositionModule = { name: 'routines-store' };
