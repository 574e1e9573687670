// This file runs before any package is installed, so it is plain JavaScript that needs only Node.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  realpathSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { request } from 'node:http';
import { connect } from 'node:net';
import { homedir } from 'node:os';
import path from 'node:path';
import { connect as connectSecurely } from 'node:tls';
import { fileURLToPath } from 'node:url';

export const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)));
/** The folder of the local services, which serve every running application. */
export const servicesFolder = path.join(dataHome(), 'nuvikwork-local-services');
/** The services write this file when they listen, so on a new computer it appears with their first start. */
export const addressMapFile = path.resolve(servicesFolder, 'address-map.json');
/**
 * By default Node keeps 48 MB for short-lived objects once it has needed them, as it does at every start, and lets the
 * others double before it looks for those that are no longer used.
 */
export const nodeOptions = ['--max-semi-space-size=2', '--heap-growing-percent=20'];
if (process.versions.node.startsWith('20.')) {
  // Node 20 collects garbage three times in a row once a program is idle, although the first time frees nearly all of it.
  nodeOptions.push('--memory-reducer-single-gc');
  // It also optimises the parser of HTTP responses during each start, which takes 0.5 s of CPU time and 35 MB.
  nodeOptions.push('--no-wasm-tier-up', '--no-wasm-dynamic-tiering');
}
/**
 * Variables for the main process alone, which removes them before it starts other programs. By default glibc raises the
 * limit above which it returns free memory to the system, and then keeps what the start has needed.
 */
export const mainProcessVariables = { MALLOC_TRIM_THRESHOLD_: '131072' };

/** The command that runs npm. Windows has it only as a command file, which needs a shell, so its own script runs there. */
export const npm =
  process.platform === 'win32'
    ? [process.execPath, path.resolve(process.execPath, '../node_modules/npm/bin/npm-cli.js')]
    : ['npm'];

/** Installs the packages of the lock file, unless they are already installed. */
export function installPackages() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    fail(`This needs Node.js 20.19 or newer, and this is ${process.version}. Install a newer one.`);
  }
  if (isInstalled(root)) return;
  const missing = isCompiling ? installPrograms(['python3', 'make', 'g++']) : [];
  say('Installing packages. The first time this takes a minute or two.');
  // A lower optimisation level halves the compile time.
  const env = { ...process.env, CFLAGS: '-O1', CXXFLAGS: '-O1' };
  const nodeFolder = path.resolve(realpathSync(process.execPath), '../..');
  // Most Node.js installations include their headers, which saves a download.
  if (existsSync(path.join(nodeFolder, 'include/node/node.h')))
    env.npm_config_nodedir ??= nodeFolder;
  if (!install(root, env)) {
    const help = missing.length > 0 ? `It may need more: ${howToInstall(missing)}` : '';
    fail(`The packages could not be installed; the lines above say why. ${help}`);
  }
}

/** Unpacks the packages, which is enough for the checks. `installPackages` then only compiles what has to be. */
export function unpackPackages() {
  if (isInstalled(root) || unpack(root)) return;
  fail('The packages could not be unpacked; the lines above say why.');
}

/** Installs the published programs that tests use as peers. Tests that find one missing say so themselves. */
export function installTestPrograms() {
  const folder = path.join(root, 'test-programs');
  if (isInstalled(folder)) return;
  say('Installing the programs that tests need.');
  install(folder, process.env);
}

/** Returns whether the packages are installed and no source is newer than the last build. */
export function isUpToDate() {
  return isInstalled(root) && isBuilt();
}

/**
 * Ends this process if the application runs. It loads many of its files late, and an update would remove them. Services
 * that stayed for tasks in the background end, and their tasks continue with the next message.
 */
export async function failIfRunning(mapFile = addressMapFile) {
  if (await endServices(mapFile)) return;
  fail('The application is still running. Quit it, and start it again to use the new version.');
}

/** Resolves when no services run. Returns false if an application uses them. */
async function endServices(mapFile) {
  const ignore = () => {};
  let socket;
  let options;
  try {
    const map = JSON.parse(readFileSync(mapFile, 'utf8'));
    const { certificateAuthority: ca, clientIdentity: cert } = map;
    const [[servername, port]] = Object.entries(map.hosts);
    socket = connect(port, '127.0.0.1').on('error', ignore);
    options = { socket, servername, ca, cert, key: cert };
    await once(socket, 'connect');
  } catch {
    return true;
  }
  const signal = AbortSignal.timeout(20_000);
  const ended = once(socket, 'close', { signal });
  ended.catch(ignore);
  try {
    const asking = request({
      createConnection: () => connectSecurely(options).on('error', ignore),
      method: 'POST',
      path: '/instance/hand-over',
      headers: { host: options.servername },
    });
    // No instance runs this build, so one without an application leaves.
    asking.on('error', ignore).end(JSON.stringify({ build: '' }));
    const [answer] = await once(asking, 'response', { signal });
    const [text] = await once(answer.on('error', ignore), 'data', { signal });
    if (!JSON.parse(text).leaves) return false;
    await ended;
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}

function isBuilt() {
  const sources = [
    'src',
    'services',
    'resources',
    'scripts',
    'package-lock.json',
    'vite.config.ts',
  ];
  // The build notes where its packages are, so a folder that was moved since is built anew.
  const isHere = existsSync(buildStamp) && readFileSync(buildStamp, 'utf8') === root;
  const built = isHere ? statSync(buildStamp).mtimeMs : 0;
  return !sources.some((source) => newest(path.join(root, source)) > built);
}

/** Builds the application when a source is newer than the last build. */
export function build() {
  if (isBuilt()) return;
  if (root.includes('#')) {
    fail(`The application cannot be built in a folder with "#" in its path. Rename it: ${root}`);
  }
  say('Building the application.');
  const started = new Date();
  const { status, stderr } = runNpm(['run', '--silent', 'build'], {
    stdio: ['ignore', 'ignore', 'pipe'],
    encoding: 'utf8',
  });
  if (status !== 0) fail(`${stderr}\nThe application could not be built; the lines above say why.`);
  writeFileSync(buildStamp, root);
  // Date the build from its start, because files changed since then may not be in it.
  utimesSync(buildStamp, started, started);
}

/** Installs missing system programs when running as root on Debian. Returns those that are still missing. */
export function installPrograms(programs) {
  const missing = programs.filter((program) => !findProgram(program));
  const isRootOnDebian = existsSync('/etc/debian_version') && process.getuid?.() === 0;
  if (missing.length === 0 || !isRootOnDebian) return missing;
  say(`Installing ${missing.join(', ')}. This takes a minute or two.`);
  runAptGet(['update']);
  runAptGet(['install', '--no-install-recommends', ...missing.flatMap(debianPackages)]);
  return missing.filter((program) => !findProgram(program));
}

/** Runs apt-get, and waits while another installation runs. The system's own updates start with a new computer. */
export function runAptGet(args, pauseMs = 3000) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive', LC_ALL: 'C' };
  const stdio = ['ignore', 'ignore', 'pipe'];
  const deadline = Date.now() + 10 * 60_000;
  for (let isFirst = true; ; isFirst = false) {
    const { status, stderr } = spawnSync('apt-get', ['-qq', ...args], {
      env,
      stdio,
      encoding: 'utf8',
    });
    if (status === 0) return true;
    if (!/Could not get lock/.test(stderr) || Date.now() > deadline) {
      console.error(stderr);
      return false;
    }
    if (isFirst) say('Waiting until another installation on this computer has finished.');
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pauseMs);
  }
}

export function howToInstall(programs) {
  const packages = programs.flatMap(debianPackages).join(' ');
  return `install ${programs.join(', ')} with your package manager (Debian: sudo apt install ${packages}).`;
}

/**
 * Returns the arguments without those after a link. Windows copies links into the command line as they are, so a quote in
 * one could add options.
 */
export function dropArgumentsOfLink(given) {
  const link = given.findIndex((argument) => /^[a-z][a-z\d+.-]+:/i.test(argument));
  return link < 0 ? given : given.slice(0, link + 1);
}

export function findProgram(name) {
  if (name === 'chromium' && process.env.CHROMIUM) return process.env.CHROMIUM;
  const names = [name, ...(otherNames[name] ?? [])];
  const folders = (process.env.PATH ?? '').split(path.delimiter);
  return names
    .flatMap((other) => folders.map((folder) => path.resolve(folder, other)))
    .find((file) => existsSync(file));
}

export function say(text) {
  console.log(text);
}

export function fail(text) {
  console.error(`\n${text}`);
  process.exit(1);
}

function dataHome() {
  if (process.platform === 'win32') return process.env.LOCALAPPDATA ?? homedir();
  return process.env.XDG_DATA_HOME || path.join(homedir(), '.local', 'share');
}

/** Newer versions of Node use a version of SQLite that comes with its binaries; see `sqlite-package.ts`. */
const isCompiling = Number.parseInt(process.versions.node) < 22;
const buildStamp = path.join(root, 'dist/built');
const installStamp = 'node_modules/.cache/installed-lock';
const unpackStamp = 'node_modules/.cache/unpacked-lock';
/** The lock file names the content of each package, so one that was downloaded earlier is as good as a new one. */
const cleanInstall = ['ci', '--prefer-offline'];

function lockDigest(folder) {
  const lock = readFileSync(path.join(folder, 'package-lock.json'));
  return `${createHash('sha256').update(lock).digest('hex')} ${process.version}`;
}

function isInstalled(folder) {
  return hasStamp(folder, installStamp);
}

function hasStamp(folder, name) {
  const file = path.join(folder, name);
  return existsSync(file) && readFileSync(file, 'utf8') === lockDigest(folder);
}

function stamp(folder, name) {
  const file = path.join(folder, name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, lockDigest(folder));
}

/** `npm ci` would empty the folder that a link leads to. */
function refuseLinkedPackages(folder) {
  const packages = path.join(folder, 'node_modules');
  if (lstatSync(packages, { throwIfNoEntry: false })?.isSymbolicLink()) {
    fail(`${packages} is a link to other packages than these. Remove it, and start again.`);
  }
}

/** Runs `npm ci` without the packages' own scripts, unless that has been done. Returns false on failure. */
function unpack(folder) {
  if (hasStamp(folder, unpackStamp)) return true;
  refuseLinkedPackages(folder);
  const command = [...cleanInstall, '--ignore-scripts', '--loglevel=error'];
  if (runNpm(command, { cwd: folder }).status !== 0) return false;
  stamp(folder, unpackStamp);
  return true;
}

/** Installs the packages of a folder and records which lock file that was. Returns false on failure. */
function install(folder, env) {
  if (!unpack(folder)) return false;
  // The other packages work without their scripts. Checks may be using the links to programs.
  const command = ['rebuild', 'better-sqlite3', '--no-bin-links', '--loglevel=error'];
  if (isCompiling && folder === root && runNpm(command, { env }).status !== 0) return false;
  stamp(folder, installStamp);
  return true;
}

const otherNames = {
  chromium: ['chromium-browser', 'google-chrome', 'google-chrome-stable'],
};

const packagesByProgram = {
  // Without a CJK font, Chinese text is drawn as boxes.
  chromium: ['chromium', 'fonts-noto-cjk'],
  bwrap: ['bubblewrap'],
  xev: ['x11-utils'],
  pocketsphinx_continuous: ['pocketsphinx', 'pocketsphinx-en-us'],
  soffice: [
    'libreoffice-writer',
    'libreoffice-calc',
    'libreoffice-impress',
    'fonts-crosextra-carlito',
    'fonts-liberation',
  ],
};

function debianPackages(program) {
  return packagesByProgram[program] ?? [program.toLowerCase()];
}

function runNpm(args, options) {
  const [program, ...first] = npm;
  return spawnSync(program, [...first, ...args], { cwd: root, stdio: 'inherit', ...options });
}

function newest(target) {
  const stats = statSync(target);
  if (!stats.isDirectory()) return stats.mtimeMs;
  return Math.max(
    stats.mtimeMs,
    ...readdirSync(target).map((name) => newest(path.join(target, name))),
  );
}
