import { spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { findChromium } from './chromium.mjs';

function readPackages(lockFile) {
  try {
    return JSON.parse(readFileSync(lockFile, 'utf8')).packages;
  } catch {
    return {};
  }
}

/** Installs the packages of package-lock.json, unless node_modules already holds them all. */
export function installPackages() {
  const wanted = Object.entries(readPackages('package-lock.json'));
  const installed = readPackages('node_modules/.package-lock.json');
  // Optional packages are mostly those of other platforms.
  const isMissing = ([path, { version, optional }]) =>
    path !== '' && !optional && installed[path]?.version !== version;
  if (!wanted.some(isMissing)) return;
  console.log('Installing packages ...');
  // Without saving: package-lock.json says what to install and stays as it is.
  run('npm', ['install', '--no-save', '--include=dev'], 'The packages could not be installed.');
}

/** Installs Debian's browser where the system lets us, and asks for one elsewhere. */
export function installChromium() {
  if (findChromium()) return;
  const failure = 'The tests need Chromium: install it, or name one in CHROMIUM_PATH.';
  const mayInstall = process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0;
  if (!mayInstall) {
    console.error(failure);
    process.exit(1);
  }
  console.log('Installing Chromium ...');
  process.env.DEBIAN_FRONTEND = 'noninteractive';
  // May fail: it does so for any source that can't be reached, even if Chromium doesn't come from there.
  spawnSync('apt-get', ['update', '-qq'], { stdio: ['ignore', 'inherit', 'inherit'] });
  // Right after its start, a system may still be installing packages itself.
  const install = ['install', '-qq', '-y', '-o', 'DPkg::Lock::Timeout=120'];
  run('apt-get', [...install, 'chromium-headless-shell'], failure);
}

/** Runs a command in the foreground and ends the process with one sentence if it fails. */
export function run(command, args, failure) {
  const { status } = spawnSync(command, args, { stdio: ['ignore', 'inherit', 'inherit'] });
  if (status === 0) return;
  console.error(`\n${failure}`);
  process.exit(status || 1);
}
