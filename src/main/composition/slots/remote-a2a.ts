/*
 * A slot that has a name and no steps of its own.
 */
import type { CompositionModule } from '../module.ts';

export const remoteA2a: CompositionModule = { name: 'remote-a2a' };
