import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import packageFile from '../../package.json' with { type: 'json' };
import { sqlitePackage } from '#platform/system/sqlite-package.ts';
import { parseVersion } from '#shared/profile/release-version.ts';

const root = path.resolve(import.meta.dirname, '../..');
const sources = [
  'src',
  'services',
  'resources',
  'scripts',
  // A part of the skill for building applications.
  'docs/applications.md',
  'package.json',
  'package-lock.json',
  'tsconfig.json',
  'vite.config.ts',
];
/** The packages that the build leaves out, because they have binaries or data files or are loaded in parts. */
const externalPackages = [
  '@bokuweb/zstd-wasm',
  '@hyzyla/pdfium',
  '@napi-rs/canvas',
  '@napi-rs/keyring',
  '@silurus/ooxml',
  '@vscode/ripgrep',
  // The query builder loads it too, whichever of the two the application uses.
  'better-sqlite3',
  sqlitePackage,
  'mime-types',
  'pdfjs-dist',
  'sharp',
  'undici',
];
/** What only the compilation or the debugging of a package needs. */
const unusedFiles =
  /\.(map|d\.[cm]?ts|md)$|better-sqlite3(-current)?\/(deps|src|build\/(?!Release$|Release\/better_sqlite3\.node$))|pdfjs-dist\/(web|image_decoders)\/|pdfium\/dist\/(worker|index\.(?!esm\.js$)|.*base64)/;

export interface VersionOptions {
  version: string;
  /** The key that signs the updates of this copy (PEM). */
  publicKey: string;
  commitId: string;
  /** The folder of pages that are built already. They are the same in every version that one source gives. */
  pages?: string;
}

/** Builds the application in a directory of its own, so that a running copy of the sources is not disturbed. */
export function buildPackaged(
  directory: string,
  { version, publicKey, commitId, pages }: VersionOptions,
): void {
  for (const source of sources)
    cpSync(path.join(root, source), path.join(directory, source), { recursive: true });
  const metadata = { ...packageFile, version: toProductVersion(version) };
  writeFileSync(path.join(directory, 'package.json'), JSON.stringify(metadata));
  symlinkSync(realpathSync(path.join(root, 'node_modules')), path.join(directory, 'node_modules'));
  const values = {
    ...(JSON.parse(process.env.NUVIKWORK_BUILD_VALUES ?? '{}') as object),
    isPackaged: true,
    updatePublicKey: publicKey,
    commitId,
  };
  if (pages) cpSync(pages, path.join(directory, 'dist/renderer'), { recursive: true });
  const [program, ...args] = pages
    ? [process.execPath, '--import', 'tsx', 'scripts/build-main.ts']
    : ['npm', 'run', '--silent', 'build'];
  const { status, stderr } = spawnSync(program!, args, {
    cwd: directory,
    env: { ...process.env, NUVIKWORK_BUILD_VALUES: JSON.stringify(values) },
    stdio: ['ignore', 'ignore', 'pipe'],
    encoding: 'utf8',
  });
  if (status !== 0) throw new Error(`${stderr}\nThe application could not be built.`);
}

/** Fills a version directory with the built application, its packages and the Node.js that runs this script. */
export function fillVersionDirectory(
  built: string,
  target: string,
  { version }: VersionOptions,
): void {
  mkdirSync(target, { recursive: true });
  const copy = (from: string, to: string): void =>
    cpSync(from, path.join(target, to), {
      recursive: true,
      dereference: true,
      filter: (file) => !unusedFiles.test(file.replaceAll(path.sep, '/')),
    });
  cpSync(path.join(built, 'resources'), path.join(target, 'resources'), { recursive: true });
  cpSync(path.join(built, 'dist'), path.join(target, 'dist'), {
    recursive: true,
    filter: (file) => !file.endsWith('.map'),
  });
  for (const name of ['run.mjs', 'setup.mjs', 'other-computer.mjs'])
    copy(path.join(root, 'scripts', name), `scripts/${name}`);
  for (const folder of findPackages(externalPackages)) copy(path.join(root, folder), folder);
  copy(path.join(root, 'package-lock.json'), 'package-lock.json');
  const { name, type } = packageFile;
  const metadata = {
    name,
    version: toProductVersion(version),
    type,
    devizovevUpgradeVersion: version,
  };
  writeFileSync(path.join(target, 'package.json'), JSON.stringify(metadata, null, 2));
  const isWindows = process.platform === 'win32';
  copy(realpathSync(process.execPath), isWindows ? 'node.exe' : 'node');
  copy(path.join(import.meta.dirname, 'updater.sh'), 'updater');
  chmodSync(path.join(target, 'updater'), 0o755);
}

/** Returns what users see of the version: "1.4.2-87" is 1.4.2. */
function toProductVersion(version: string): string {
  return parseVersion(version)?.core.join('.') ?? packageFile.version;
}

/** Returns the folders of the installed packages and of everything they need. */
function findPackages(names: readonly string[]): string[] {
  const found = new Set<string>();
  const add = (name: string, from: string): void => {
    // A package's own copy of a dependency is copied with it.
    if (from && existsSync(path.join(root, from, 'node_modules', name))) return;
    const folder = `node_modules/${name}`;
    const file = path.join(root, folder, 'package.json');
    // Optional packages are installed only on the platforms that they are for.
    if (found.has(folder) || !existsSync(file)) return;
    found.add(folder);
    const { dependencies = {}, optionalDependencies = {} } = JSON.parse(
      readFileSync(file, 'utf8'),
    ) as {
      dependencies?: Record<string, string>;
      optionalDependencies?: Record<string, string>;
    };
    for (const each of Object.keys({ ...dependencies, ...optionalDependencies })) add(each, folder);
  };
  for (const name of names) add(name, '');
  return [...found];
}
