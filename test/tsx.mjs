// Node strips types but runs no JSX, and a view may import a style sheet. Loaded with --import by the view tests.
import { readFileSync } from 'node:fs';
import { registerHooks } from 'node:module';
import { fileURLToPath } from 'node:url';
import { transformSync } from 'rolldown/utils';

registerHooks({
  load(url, context, next) {
    if (/\.(css|svg)(\?|$)/.test(url)) return { format: 'module', shortCircuit: true, source: 'export default ""' };
    if (!url.endsWith('.tsx')) return next(url, context);
    const file = fileURLToPath(url);
    const { code } = transformSync(file, readFileSync(file, 'utf8'), {
      lang: 'tsx',
      jsx: { runtime: 'automatic', development: false },
    });
    return { format: 'module', shortCircuit: true, source: code };
  },
});
