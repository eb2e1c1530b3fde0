import type { CompositionModule } from '../module.ts';

export const sandbox: CompositionModule = { name: 'sandbox' };
