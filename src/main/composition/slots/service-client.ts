import type { CompositionModule } from '../module.ts';

export const serviceClient: CompositionModule = { name: 'service-client' };
