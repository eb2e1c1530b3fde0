import type { CompositionModule } from '../module.ts';

export const conversation: CompositionModule = { name: 'conversation' };
