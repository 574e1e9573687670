// Runs before any package is there, so it is plain JavaScript on Node alone.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';

export const root = path.resolve(import.meta.dirname, '..');

/** Installs the packages of the lock file, unless just these are there. */
export function installPackages() {
  const stamp = path.join(root, 'node_modules/.cache/installed-lock');
  const wanted = createHash('sha256').update(readFileSync(path.join(root, 'package-lock.json')));
  const digest = `${wanted.digest('hex')} ${process.version}`;
  if (readIfThere(stamp) === digest) return;
  say('Installing packages. The first time this takes a minute or two.');
  run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    // The database is compiled here; without optimisation passes that takes half as long.
    env: { ...process.env, CFLAGS: '-O1', CXXFLAGS: '-O1' },
  });
  mkdirSync(path.dirname(stamp), { recursive: true });
  writeFileSync(stamp, digest);
}

/** Builds the application when a source is newer than the last build. */
export function build() {
  const stamp = path.join(root, 'dist/built');
  const sources = [
    'src',
    'services',
    'resources',
    'scripts',
    'package-lock.json',
    'vite.config.ts',
  ];
  const built = existsSync(stamp) ? statSync(stamp).mtimeMs : 0;
  if (!sources.some((source) => newest(path.join(root, source)) > built)) return;
  say('Building the application.');
  const started = new Date();
  run('npm', ['run', '--silent', 'build'], { stdio: ['ignore', 'ignore', 'inherit'] });
  writeFileSync(stamp, started.toISOString());
}

/**
 * The Chromium that shows the windows. On Debian as root it is installed when it is missing; elsewhere
 * the answer is undefined and a sentence says how to get it.
 */
export function findBrowser() {
  const found = browserOnPath();
  if (found) return found;
  const isRootOnDebian = existsSync('/etc/debian_version') && process.getuid?.() === 0;
  if (isRootOnDebian) {
    say('Installing Chromium, which shows the windows.');
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    run('apt-get', ['-qq', 'update'], { env });
    run('apt-get', ['-qq', 'install', '--no-install-recommends', 'chromium', 'fonts-noto-cjk'], {
      env,
      stdio: ['ignore', 'ignore', 'inherit'],
    });
    return browserOnPath();
  }
  say(
    'Chromium was not found. Install it with your package manager (Debian: apt install chromium).',
  );
  return undefined;
}

export function say(text) {
  console.log(text);
}

function run(program, args, options) {
  const result = spawnSync(program, args, { cwd: root, stdio: 'inherit', ...options });
  if (result.status === 0) return;
  console.error(`\n"${program} ${args.join(' ')}" failed. The lines above say why.`);
  process.exit(result.status ?? 1);
}

function browserOnPath() {
  if (process.env.CHROMIUM) return process.env.CHROMIUM;
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];
  const folders = (process.env.PATH ?? '').split(path.delimiter);
  const macApplications = ['Chromium', 'Google Chrome'].map(
    (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
  );
  const candidates = names.flatMap((name) => folders.map((folder) => path.join(folder, name)));
  return [...candidates, ...macApplications].find((file) => existsSync(file));
}

function newest(target) {
  const stats = statSync(target);
  if (!stats.isDirectory()) return stats.mtimeMs;
  return Math.max(
    stats.mtimeMs,
    ...readdirSync(target).map((name) => newest(path.join(target, name))),
  );
}

function readIfThere(file) {
  return existsSync(file) ? readFileSync(file, 'utf8') : undefined;
}
