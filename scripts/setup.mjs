// Brings a fresh clone to the point where Qor can run: npm packages, Node 24, and the programs that it needs from the
// system. It runs before anything is installed, on any Node from 20 on, so it imports nothing but Node itself.
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { accessSync, constants, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));
const installedStamp = join(root, 'node_modules', '.qor-installed');
const fontsStamp = join(root, 'node_modules', '.qor-fonts'); // to ask for them takes longer than all else here

const browsers = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'microsoft-edge-stable'];

/** What Debian calls the things we need, and how to see that they are there. */
const systemNeeds = [
  {
    package: 'chromium',
    present: () => Boolean(process.env.QOR_BROWSER) || browsers.some(onPath),
    why: 'it draws every window',
  },
  { package: 'bubblewrap', present: () => onPath('bwrap'), why: 'it confines what agents run' },
  { package: 'socat', present: () => onPath('socat'), why: 'confined commands reach the network through it' },
  { package: 'ripgrep', present: () => onPath('rg'), why: 'it searches files' },
  { package: 'git', present: () => onPath('git'), why: 'checkpoints and sources use it' },
  { package: 'fonts-noto-cjk', present: () => hasFont(':lang=ko'), why: 'Korean text needs a font' },
  { package: 'fonts-noto-color-emoji', present: () => hasFont('Noto Color Emoji'), why: 'emoji need a font' },
];

export function onPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK);
      return folder !== '';
    } catch {
      return false;
    }
  });
}

function hasFont(pattern) {
  if (existsSync(fontsStamp)) return true;
  const found = spawnSync('fc-list', [pattern, 'family'], { encoding: 'utf8' });
  return found.status === 0 && found.stdout.trim() !== '';
}

export function fail(message) {
  console.error(message);
  process.exit(1);
}

export function ensurePackages() {
  const major = Number(process.versions.node.split('.')[0]);
  if (major < 20) fail(`Qor needs Node.js 20 or newer to set itself up; this is ${process.version}.`);
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  if (existsSync(installedStamp) && readFileSync(installedStamp, 'utf8') === lock) return;
  console.log('Installing packages ...');
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  const installed = spawnSync(npm, ['ci', '--loglevel=error'], {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (installed.status !== 0) fail('npm could not install the packages; its message stands above.');
  writeFileSync(installedStamp, lock);
}

export function ensureSystem() {
  if (process.platform !== 'linux') {
    if (process.env.QOR_BROWSER) return;
    console.log('Qor draws its windows with Chromium, Chrome or Edge: install one of them if none is there yet.');
    return;
  }
  const missing = systemNeeds.filter((need) => !need.present());
  if (missing.length === 0) {
    if (!existsSync(fontsStamp)) writeFileSync(fontsStamp, '');
    return;
  }
  const packages = missing.map((need) => need.package);
  const reasons = missing.map((need) => `${need.package} (${need.why})`).join(', ');
  if (!onPath('apt-get')) {
    if (packages.includes('chromium')) fail(`Please install these with your system's package manager: ${reasons}.`);
    console.log(`Better with these installed: ${reasons}.`);
    return;
  }
  const command = `apt-get update -qq && apt-get install -y -qq -o DPkg::Lock::Timeout=300 --no-install-recommends ${packages.join(' ')}`;
  const asRoot = process.getuid?.() === 0 ? [] : mayUseSudo() ? ['sudo', '-n', 'env'] : undefined;
  const byHand = `${onPath('sudo') ? 'sudo sh' : 'su'} -c '${command}'`;
  if (!asRoot) return doWithout(packages, `${reasons}. Who may install packages here runs this:\n\n  ${byHand}\n`);
  console.log(`Installing ${packages.join(', ')} ...`);
  const [program, ...before] = [...asRoot, 'sh', '-c', `${command} >/dev/null`];
  const installed = spawnSync(program, before, {
    stdio: ['ignore', 'inherit', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
  if (installed.status !== 0) doWithout(packages, `${reasons}. Their installation failed; by hand:\n\n  ${byHand}\n`);
}

/** Without a browser there is nothing to see, without the others Qor does less. */
function doWithout(packages, missing) {
  if (!packages.includes('chromium')) return console.log(`Qor does less without ${missing}`);
  fail(`Qor needs ${missing}\nA browser that is not installed does too: QOR_BROWSER=/path/to/chrome npm start`);
}

function mayUseSudo() {
  return onPath('sudo') && spawnSync('sudo', ['-n', 'true'], { stdio: 'ignore' }).status === 0;
}

/** The Node that runs Qor: the locked one where npm has it for this system, else the one that runs this script. */
export function nodeProgram() {
  const locked = join(root, 'node_modules', `node-linux-${process.arch}`, 'bin', 'node');
  if (process.platform === 'linux' && existsSync(locked)) return locked;
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major > 24 || (major === 24 && minor >= 15)) return process.execPath;
  return fail(`Qor runs on Node.js 24.15 or newer; this is ${process.version}. Please install it from nodejs.org.`);
}

/** The environment in which our tools and programs find that Node and the packages' own commands first. */
export function toolEnvironment() {
  const folders = [join(nodeProgram(), '..'), join(root, 'node_modules', '.bin'), process.env.PATH ?? ''];
  return { ...process.env, PATH: folders.join(delimiter) };
}

export function run(program, args, options = {}) {
  execFileSync(program, args, { cwd: root, stdio: 'inherit', env: toolEnvironment(), ...options });
}

/** Every file below a folder of the project, as sorted paths from its root. */
export function filesBelow(folder) {
  return existsSync(join(root, folder)) ? walk(folder).sort((a, b) => (a < b ? -1 : 1)) : [];
}

// Every start walks through all sources. Node's own recursion takes five times as long.
function walk(folder, files = []) {
  for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) walk(path, files);
    else if (entry.isFile()) files.push(path);
  }
  return files;
}
