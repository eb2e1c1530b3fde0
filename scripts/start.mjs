// `npm start`: sets up what is missing, builds what has changed, opens Qor. Arguments after -- go to the program.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { buildIfChanged } from './build.mjs';
import { ensurePackages, ensureSystem, root } from './setup.mjs';

ensurePackages();
ensureSystem();
buildIfChanged();

const qor = spawn(join(root, 'bin', 'qor'), process.argv.slice(2), { stdio: 'inherit' });
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => qor.kill(signal));
qor.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
