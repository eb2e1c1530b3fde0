import type { CompositionModule } from '../module.ts';

export const revocations: CompositionModule = { name: 'revocations' };
