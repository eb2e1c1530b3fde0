import {
  parseCreatePermissionAuditSelfTestArgs,
  parseVerifyPermissionAuditArgs,
} from '../main/headless/audit-proof-arguments.ts';
import { EXIT_DONE, EXIT_FAILED, EXIT_REFUSED } from '../main/headless/exit-codes.ts';

// Starts Qor without windows. The audit proofs are told apart first: nothing may have touched the home before them.

async function main(): Promise<number> {
  const args = process.argv.slice(2);
  let proof;
  let selfTest;
  try {
    proof = parseVerifyPermissionAuditArgs(args);
    selfTest = parseCreatePermissionAuditSelfTestArgs(args);
  } catch (error) {
    return report(error, EXIT_REFUSED);
  }
  if (proof) {
    const { verifyPermissionAudit } = await import('../main/headless/verify-permission-audit.ts');
    return answer(await verifyPermissionAudit(proof.challenge));
  }
  if (selfTest) {
    const { createPermissionAuditSelfTest } = await import('../main/headless/permission-audit-self-test.ts');
    return answer(await createPermissionAuditSelfTest(selfTest.challenge));
  }
  const { runHeadlessHost } = await import('../main/headless/headless-host.ts');
  return runHeadlessHost();
}

function answer(value: object): number {
  process.stdout.write(`${JSON.stringify(value)}\n`);
  return EXIT_DONE;
}

function report(error: unknown, status: number): number {
  process.stderr.write(`headless: ${error instanceof Error ? error.message : String(error)}\n`);
  return status;
}

const written = (stream: NodeJS.WriteStream) =>
  new Promise<void>((resolve) => {
    stream.write('', () => resolve()); // also called when nobody reads any more
  });

void main()
  .catch((error: unknown) => report(error, EXIT_FAILED))
  .then(async (status) => {
    await Promise.all([written(process.stdout), written(process.stderr)]);
    // What a boot that was interrupted left running must not keep the process, nor start anything behind its end.
    process.exit(status);
  });
