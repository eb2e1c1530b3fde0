// Runs an allowed call as a host does, from its start to its end. With a last step it is killed there, between two files.
import { appendFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeUtf8FileAtomicSync } from '../../files/atomic-write.ts';
import { FileSecretStore } from '../../secrets/file-secret-store.ts';
import { applyInvocationAuditEvent, createInvocationAuditEvent } from './contracts/invocation-audit.ts';
import type { authorizedCall } from './contracts/sealed-call.fixture.ts';
import { DurableRationaleAuditAdapter } from './durable-audit.ts';
import { DurableHostInvocationStartCasStore } from './invocation-journal.ts';

export type AllowedCall = Pick<ReturnType<typeof authorizedCall>, 'control' | 'authorized'>;

/**
 * The hook runs before each write through sealStore and before each write of the journal file.
 * Audit and journal share the one sealStore and secret, so a single counter in the hook sees the
 * writes of both in their true order.
 */
export function openHost(home: string, beforeWrite: () => void = () => undefined) {
  const auditSecret = 's'.repeat(64);
  const files = new FileSecretStore(join(home, 'secrets'));
  const sealStore = {
    read: (name: string, maxBytes?: number) => files.read(name, maxBytes),
    write: (name: string, text: string) => {
      beforeWrite();
      files.write(name, text);
    },
  };
  const audit = new DurableRationaleAuditAdapter({ auditDir: join(home, 'audit'), auditSecret, sealStore });
  const journal = new DurableHostInvocationStartCasStore({
    filePath: join(home, 'rationale', 'invocation-journal-v1.json'),
    auditSecret,
    sealStore,
    writeFileAtomic: (path, text, mode) => {
      beforeWrite();
      writeUtf8FileAtomicSync(path, text, mode);
    },
  });
  return { audit, journal };
}

/**
 * The a+ flag creates a missing file, so a home where nothing has run yields an empty list and not
 * an error. The filter drops the empty piece after the last newline.
 */
export const runsOf = (home: string): string[] =>
  readFileSync(join(home, 'runs'), { encoding: 'utf8', flag: 'a+' }).split('\n').filter(Boolean);

export async function runOnce(
  { audit, journal }: ReturnType<typeof openHost>,
  home: string,
  { control, authorized }: AllowedCall,
): Promise<boolean> {
  const { sessionId } = control.anchor;
  audit.assertWritable();
  // Recovery goes before the new start, so that a start left open by a killed run is dealt with
  // first.
  await journal.recoverAfterCrash({ persistAudit: (session, record) => void audit.appendInvocation(session, record) });
  const persistAudit = (record: Parameters<typeof audit.appendInvocation>[1]) =>
    void audit.appendInvocation(sessionId, record);
  const start = await journal.commitStart({
    sessionId,
    control,
    authorized,
    expectedInvocationVersion: 0,
    persistAudit,
  });
  if (!start) return false;
  // This line stands for the work of the tool. It lies between the two commits, so a kill before
  // or after it leaves a different trace, and a call that ran twice shows as two lines.
  appendFileSync(join(home, 'runs'), `${authorized.invocationDigest}\n`);
  const { lease, startedInvocationAudit: started } = start;
  const terminal = applyInvocationAuditEvent(started, createInvocationAuditEvent(started, 'complete'));
  return journal.commitTerminal({ lease, terminal, persistAudit });
}

if (import.meta.main) {
  const [home = '', lastStep] = process.argv.slice(2);
  let step = 0;
  const host = openHost(home, () => {
    step += 1;
    // The kill comes before the write it is counted for: with a last step of 3, two writes are
    // done and the third has not begun. Without a last step Number gives NaN, which equals no
    // step, and the run goes to its end. SIGKILL cannot be caught, so no cleanup softens the
    // crash.
    if (step === Number(lastStep)) process.kill(process.pid, 'SIGKILL');
  });
  const call = JSON.parse(readFileSync(join(home, 'call.json'), 'utf8')) as AllowedCall;
  await runOnce(host, home, call);
}
