// Prints what failed, with its error, and one closing line with the totals; a test that passes stays silent.
import { appendFileSync } from 'node:fs';
import { relative } from 'node:path';
import { inspect } from 'node:util';

const place = ({ file, line }) => (file ? `${relative(process.cwd(), file)}${line ? `:${line}` : ''}` : '');

function describe(error) {
  // The runner wraps what a test threw in an error of its own, so the cause is the useful part. A
  // thrown value without a stack or message is inspected instead.
  const cause = error?.cause ?? error;
  const text = cause?.stack ?? cause?.message;
  return (typeof text === 'string' ? text : inspect(cause)).replaceAll(/^/gm, '    ');
}

export default async function* report(events) {
  const counts = { passed: 0, failed: 0, skipped: 0 };
  const noise = new Map();
  for await (const { type, data } of events) {
    if (type === 'test:stderr' || type === 'test:stdout') {
      // Output is held back per file, the last 4,000 characters of it, and printed only if a test
      // there fails.
      noise.set(data.file, `${noise.get(data.file) ?? ''}${data.message}`.slice(-4000));
    } else if (type === 'test:pass') {
      if (data.details?.type === 'suite') continue;
      counts[data.skip !== undefined || data.todo !== undefined ? 'skipped' : 'passed'] += 1;
    } else if (type === 'test:fail') {
      // Suites, and parents that failed only through their subtests, are left out, so one failure
      // is not counted twice.
      if (data.details?.type === 'suite' || data.details?.error?.failureType === 'subtestsFailed') continue;
      counts.failed += 1;
      if (process.env.QOR_FAILED_FILES) appendFileSync(process.env.QOR_FAILED_FILES, `${data.file}\n`);
      yield `\nFAILED ${data.name}\n  ${place(data)}\n${describe(data.details.error)}\n`;
      const output = noise.get(data.file);
      if (output) yield `  its file printed:\n${output.replaceAll(/^/gm, '    ')}\n`;
      // A second failure in the same file then prints only what came after the first.
      noise.delete(data.file);
    }
  }
  yield `\n${counts.passed} passed, ${counts.failed} failed, ${counts.skipped} skipped\n`;
}
