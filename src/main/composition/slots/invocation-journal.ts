import type { CompositionModule } from '../module.ts';

export const invocationJournal: CompositionModule = { name: 'invocation-journal' };
