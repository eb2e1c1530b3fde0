/*
 * Builds the rationale service at boot and leaves the opening of its records for later. The
 * service gets `openRecords` as a callback, which loads the stores, fetches the audit secret and
 * seal store, and recovers what an earlier host left in the journal before it hands the records
 * over. An existing journal file has them opened as soon as the first window is shown.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { type BootstrapContext, need } from '../../composition/service-map.ts';
import { hasSingleInstanceLock } from '../../home/host-instance-lock.ts';
import { qorHome } from '../../home/qor-home.ts';
import { createLogger } from '../../logging/logger.ts';
import type { AuditLogger } from '../../permissions/audit/audit-logger.ts';
import { sandboxState } from '../../sandbox/sandbox-state.ts';
import { type JustificationRecords, RationaleHostService } from './host-service.ts';

const log = createLogger('rationale');

const journalPath = (): string => join(qorHome(), 'rationale', 'invocation-journal-v1.json');

/** The start waits for none of it. What the last host died in is told once the window is there, or at the first use. */
export function bootInvocationJournal(context: BootstrapContext): RationaleHostService {
  const { approvalGate, toolRegistry, rationaleScopeReviewer, auditLogger } = need(
    context,
    'approvalGate',
    'toolRegistry',
    'rationaleScopeReviewer',
    'auditLogger',
  );
  const service = new RationaleHostService({
    approvalGate,
    scopeReviewer: rationaleScopeReviewer,
    // Passed as functions, so the service sees the generation at the moment it asks and not the
    // one at boot.
    getRegistryGeneration: () => toolRegistry.getGeneration(),
    getSandboxGeneration: () => sandboxState.getSandboxGeneration(),
    openRecords: () => openRecords(auditLogger),
  });
  // Without a journal file there is nothing to recover, so nothing is opened early. Nobody awaits
  // this promise, so a failure has to end in the log here.
  void context.firstWindowShown
    ?.then(() => (existsSync(journalPath()) ? service.open() : undefined))
    .catch((error: unknown) => log.warn('boot: the invocation journal is not ready: %s', errorMessageOf(error)));
  return service;
}

async function openRecords(auditLogger: AuditLogger): Promise<JustificationRecords> {
  // The pattern names four results of five: the last promise gives nothing that is used, but it
  // must be fulfilled before the secret and the seal store are asked for.
  const [
    { DurableRationaleAuditAdapter },
    { DurableHostInvocationStartCasStore },
    { InProcessRationaleTicketStore },
    { InMemoryHostAnchorRoundCasStore },
  ] = await Promise.all([
    import('./durable-audit.ts'),
    import('./invocation-journal.ts'),
    import('./ticket-store.ts'),
    import('./contracts/anchor-round.ts'),
    auditLogger.preparePermissionAudit(),
  ]);
  const auditSecret = auditLogger.getPermissionAuditSecret();
  const sealStore = auditLogger.getPermissionAuditSealStore();
  if (!auditSecret || !sealStore) throw new Error('rationale audit authority is unavailable');
  const audit = new DurableRationaleAuditAdapter({ auditDir: auditLogger.getAuditDir(), auditSecret, sealStore });
  const invocations = new DurableHostInvocationStartCasStore({ filePath: journalPath(), auditSecret, sealStore });
  // Another host may be in the middle of a call.
  if (hasSingleInstanceLock() && existsSync(journalPath())) {
    const persistAudit = (sessionId: string, record: Parameters<typeof audit.appendInvocation>[1]) =>
      audit.appendInvocation(sessionId, record);
    // Awaited before the records are returned, so the service does not get the journal while
    // recovery is still at work on it.
    const { recovered, delivered } = await invocations.recoverAfterCrash({ persistAudit });
    log.info(
      'boot: invocation journal recovered %d unknown-after-crash, delivered %d audit records',
      recovered,
      delivered,
    );
  }
  // The ticket store does not wait for its audit row: `onAudit` starts the append and drops the
  // promise.
  return {
    audit,
    invocations,
    tickets: new InProcessRationaleTicketStore({ onAudit: (event) => void audit.appendTicket(event) }),
    anchorRounds: new InMemoryHostAnchorRoundCasStore(),
  };
}
