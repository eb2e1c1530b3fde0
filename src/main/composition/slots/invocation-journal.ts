/*
 * Boots the journal from the context and hands the resulting service to later stages. At shutdown
 * the service is told to stop without being waited for, and is skipped if the boot never reached
 * it.
 */
import { bootInvocationJournal } from '../../tool-execution/rationale/boot-invocation-journal.ts';
import type { RationaleHostService } from '../../tool-execution/rationale/host-service.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    /** Lets the model justify risky calls. */
    rationaleHostService: RationaleHostService;
  }
}

export const invocationJournal: CompositionModule = {
  name: 'invocation-journal',
  boot: (context) => ({ rationaleHostService: bootInvocationJournal(context) }),
  stops: { 'rationale-host': ({ rationaleHostService }) => rationaleHostService?.shutdown() },
};
