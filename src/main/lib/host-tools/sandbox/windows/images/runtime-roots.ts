import { statSync } from 'node:fs';
import path from 'node:path';
import { attempt } from '../../file-checks.ts';
import { findRealPath, isDirectory, isFile, isSamePath, pathKey, readBytes } from '../files.ts';

export interface RuntimeRoots {
  readRoots: string[];
  /** These files must be readable for the start itself. */
  executionReadPaths?: string[];
}

const pythonName = /^(?:python(?:w|\d+(?:\.\d+)?)?|pip\d*(?:\.\d+)?)\.exe$/i;
const maxHeaderOffset = 16 * 1024 * 1024;

export function hasPortableExecutableHeader(file: string): boolean {
  const header = readBytes(file, 0, 64);
  if (header.length < 64 || header.toString('latin1', 0, 2) !== 'MZ') return false;
  const offset = header.readUInt32LE(60);
  return (
    offset >= 64 &&
    offset <= maxHeaderOffset &&
    readBytes(file, offset, 4).toString('latin1') === 'PE\0\0'
  );
}

export function resolvePythonRoots(image: string): string[] | undefined {
  if (!pythonName.test(path.basename(image))) return undefined;
  const directory = path.dirname(image);
  if (path.basename(directory).toLowerCase() !== 'scripts')
    return hasPythonLayout(directory) ? [directory] : undefined;
  const parent = path.dirname(directory);
  const configuration = readBytes(path.join(parent, 'pyvenv.cfg'), 0, 8192).toString();
  const named = /^home\s*=(.+)$/m.exec(configuration)?.[1]?.trim();
  const home = named && findRealPath(path.resolve(parent, named));
  if (home && hasPythonLayout(home)) return [parent, home];
  return hasPythonLayout(parent) ? [parent] : undefined;
}

export function resolveNodeRoots(image: string): string[] | undefined {
  const directory = path.dirname(image);
  const isNode = path.basename(image).toLowerCase() === 'node.exe';
  return isNode && isDirectory(path.join(directory, 'node_modules', 'npm'))
    ? [directory]
    : undefined;
}

export function resolvePowerShellRoots(image: string, programFiles?: string): string[] | undefined {
  const directory = path.dirname(image);
  const matches = (name: string, companion: string): boolean =>
    path.basename(image).toLowerCase() === name && isFile(path.join(directory, companion));
  if (matches('pwsh.exe', 'pwsh.dll')) return [directory];
  if (!matches('powershell.exe', 'powershell.exe.config')) return undefined;
  return programFiles
    ? [directory, path.join(programFiles, 'WindowsPowerShell', 'Modules')]
    : [directory];
}

export function resolveRustupToolchain(
  image: string,
  userProfile?: string,
): RuntimeRoots | undefined {
  const profile = userProfile && findRealPath(userProfile);
  if (!profile) return undefined;
  const proxies = path.join(profile, '.cargo', 'bin');
  const home = path.join(profile, '.rustup');
  if (!isDirectory(proxies) || !isDirectory(path.join(home, 'toolchains'))) return undefined;
  if (!isSamePath(path.dirname(image), proxies)) {
    return isRustupManagedToolchainImage(image, home) ? { readRoots: [home] } : undefined;
  }
  const isProxy =
    hasPortableExecutableHeader(image) && isSameFile(image, path.join(proxies, 'rustup.exe'));
  return isProxy ? { readRoots: [home], executionReadPaths: [image] } : undefined;
}

function isRustupManagedToolchainImage(image: string, rustupHome: string): boolean {
  const parts = path
    .relative(pathKey(path.join(rustupHome, 'toolchains')), pathKey(image))
    .split(path.sep);
  const isInPlace = parts.length === 3 && parts[0] !== '..' && parts[1] === 'bin';
  return isInPlace && /\.exe$/i.test(image) && hasPortableExecutableHeader(image);
}

function hasPythonLayout(directory: string): boolean {
  return ['python.exe', 'Lib/os.py'].every((file) => isFile(path.join(directory, file)));
}

function isSameFile(...files: [string, string]): boolean {
  const [first, second] = files.map((file) => attempt(() => statSync(file, { bigint: true })));
  return !!first && first.dev === second?.dev && first.ino === second.ino;
}
