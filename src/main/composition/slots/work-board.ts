/*
 * Gives the slot its name and adds no behaviour.
 */
import type { CompositionModule } from '../module.ts';

export const workBoard: CompositionModule = { name: 'work-board' };
