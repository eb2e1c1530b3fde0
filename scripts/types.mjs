// Each place where code can run has its own settings, so the compiler refuses a Node call in a page.
import { spawnSync } from 'node:child_process';
import { root, toolEnvironment } from './setup.mjs';

const configs = ['src/tsconfig.shared.json', 'src/tsconfig.main.json', 'src/tsconfig.page.json', 'tsconfig.json'];
const failed = configs.filter(
  (config) => spawnSync('tsc', ['-p', config], { cwd: root, stdio: 'inherit', env: toolEnvironment() }).status !== 0,
);
process.exit(failed.length > 0 ? 1 : 0);
