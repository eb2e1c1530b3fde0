// The scripts that run in pages. A build ships them compiled; from source they are compiled on first use.
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';

const compiled = new Map<string, Promise<string>>();

export function pageScript(file: string): Promise<string> {
  if (!file.endsWith('.ts')) return readFile(file, 'utf8');
  let script = compiled.get(file);
  if (!script) compiled.set(file, (script = compile(file)));
  return script;
}

async function compile(input: string): Promise<string> {
  const { build } = await import('rolldown');
  const { output } = await build({ input, write: false, logLevel: 'warn', output: { format: 'iife' } });
  return output[0].code;
}

/** `folder` holds the compiled ones. */
export function layerScript(
  name: 'page-world' | 'bridge-host' | 'guest-page' | 'guest-host',
  folder?: string,
): Promise<string> {
  return pageScript(folder ? `${folder}/${name}.js` : fileURLToPath(new URL(`./page/${name}.ts`, import.meta.url)));
}
