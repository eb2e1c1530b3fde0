// Saves a secret and is killed at the given step of the write, as by a power failure.
import { nodeOperations, writeUtf8FileAtomicSync, type AtomicWriteOperations } from '../files/atomic-write.ts';
import { createNodeSecretEncryption } from './external-key.ts';
import { SecretDocumentStore } from './secret-document-store.ts';

const [path, keyFile, lastStep] = process.argv.slice(2);
/**
 * One count shared by all wrapped operations, so a step is a place in their whole sequence.
 */
let step = 0;

const dyingAt = <A extends unknown[], R>(operation: (...args: A) => R) =>
  ((...args: A) => {
    step += 1;
    // The kill comes before the operation: with 3, two steps are done and the third is not.
    // Without a number the comparison never holds and the write runs to its end.
    if (step === Number(lastStep)) process.kill(process.pid, 'SIGKILL');
    return operation(...args);
  }) as typeof operation;

/**
 * Just these four operations count as steps. Reading the key file does not pass through them.
 */
const operations: AtomicWriteOperations = {
  platform: process.platform,
  open: dyingAt(nodeOperations.open as (...args: unknown[]) => number) as typeof nodeOperations.open,
  fsync: dyingAt(nodeOperations.fsync),
  close: dyingAt(nodeOperations.close),
  rename: dyingAt(nodeOperations.rename),
};

const store = new SecretDocumentStore({
  path: path!,
  encryption: createNodeSecretEncryption(keyFile),
  runtime: { writeAtomic: (target, text) => void writeUtf8FileAtomicSync(target, text, 0o600, operations) },
});
await store.set('added', 'new secret');
