import { readlinkSync } from 'node:fs';
import path from 'node:path';
import { attempt } from '../../file-checks.ts';
import {
  findRealFile,
  findRealPath,
  inspectEntry,
  isDirectory,
  isSamePath,
  isWithin,
  listDirectory,
  readBytes,
  uniquePaths,
} from '../files.ts';
import {
  hasPortableExecutableHeader,
  resolveNodeRoots,
  resolvePowerShellRoots,
  resolvePythonRoots,
  resolveRustupToolchain,
  type RuntimeRoots,
} from './runtime-roots.ts';

/** Holds what the resolvers know about the host and the execution. They answer nothing except on Windows. */
export interface ImageContext {
  platform: NodeJS.Platform;
  deniedPaths: readonly string[];
  hostPathEntries: readonly string[];
  /** Returns whether the execution's policy lets it read the file anyway. */
  isPolicyReadable: (file: string) => boolean;
  userProfile?: string;
  programFiles?: string;
  localAppData?: string;
  windowsAppsRoot?: string;
}

export interface ProcessImage extends RuntimeRoots {
  imagePath: string;
  kind: 'python' | 'node' | 'powershell' | 'rustup' | 'policy' | 'windows_app_alias' | 'host_path';
  /** The program may load the files directly in these directories. */
  dependencyDirectories?: string[];
}

/** Returns what a program of a known runtime, or one that the policy covers, needs to read. */
export function resolveVzxProcessImage(
  file: string,
  context: ImageContext,
): ProcessImage | undefined {
  const imagePath = findOpenFile(file, context);
  if (!imagePath) return undefined;
  const candidates: (Partial<ProcessImage> & Pick<ProcessImage, 'kind'>)[] = [
    { kind: 'python', readRoots: resolvePythonRoots(imagePath) },
    { kind: 'node', readRoots: resolveNodeRoots(imagePath) },
    { kind: 'powershell', readRoots: resolvePowerShellRoots(imagePath, context.programFiles) },
    { kind: 'rustup', ...resolveRustupToolchain(imagePath, context.userProfile) },
    { kind: 'policy', readRoots: context.isPolicyReadable(imagePath) ? [] : undefined },
  ];
  const found = candidates.find(({ readRoots }) => readRoots && isOpen(context, ...readRoots));
  return (
    found && {
      ...found,
      imagePath,
      readRoots: uniquePaths(found.readRoots ?? []).filter(isDirectory),
    }
  );
}

/** Returns what a program on the host's `PATH` needs to read. */
export function resolveVzxHostPathProcessImage(
  file: string,
  context: ImageContext,
): ProcessImage | undefined {
  const alias = resolveWindowsAppExecutionAlias(file, context);
  if (alias) return alias;
  const imagePath = findOpenFile(file, context);
  if (!imagePath || !/\.(?:exe|com)$/i.test(imagePath) || !hasPortableExecutableHeader(imagePath))
    return undefined;
  if (!isOnHostPath(imagePath, context)) return undefined;
  const directory = path.dirname(imagePath);
  const executionReadPaths = collectInitialHostImageReadPaths(imagePath, directory);
  return {
    imagePath,
    kind: 'host_path',
    readRoots: [],
    dependencyDirectories: [directory],
    executionReadPaths,
  };
}

/** Returns the real path of a script on the host's `PATH`. */
export function resolveVzxHostPathCommandFileRead(
  file: string,
  context: ImageContext,
): string | undefined {
  const script = inspectEntry(file)?.isFile() && findOpenFile(file, context);
  if (!script || !isOnHostPath(script, context)) return undefined;
  const extension = path.extname(script).toLowerCase();
  const isShellScript =
    ['', '.sh'].includes(extension) && readBytes(script, 0, 2).toString() === '#!';
  return isShellScript || ['.cmd', '.bat', '.ps1'].includes(extension) ? script : undefined;
}

/** Returns the real path of a file beside a program that has been started from the host's `PATH`. */
export function resolveVzxHostPathDependencyRead(
  file: string,
  dependencyDirectories: readonly string[],
  context: ImageContext,
): string | undefined {
  const real = findOpenFile(file, context);
  return real &&
    dependencyDirectories.some((directory) => isSamePath(directory, path.dirname(real)))
    ? real
    : undefined;
}

/** Confirms that a program still lies in the directory that the user has approved. */
export function resolveVzxApprovedProcessImage(
  file: string,
  approvedRoot: string,
  context: ImageContext,
): { imagePath: string; readRoot: string } | undefined {
  const imagePath = findOpenFile(file, context);
  const readRoot = findRealPath(approvedRoot);
  if (!imagePath || !readRoot || !isDirectory(readRoot)) return undefined;
  return isWithin([readRoot], imagePath) ? { imagePath, readRoot } : undefined;
}

function resolveWindowsAppExecutionAlias(
  alias: string,
  context: ImageContext,
): ProcessImage | undefined {
  const root = context.windowsAppsRoot && findRealPath(context.windowsAppsRoot);
  if (!root || !/\.exe$/i.test(alias) || !isOnHostPath(alias, context) || !isOpen(context, alias))
    return undefined;
  const imagePath = findOpenFile(attempt(() => readlinkSync(alias)) ?? '', context);
  if (!imagePath || !isWithin([root], imagePath) || !hasPortableExecutableHeader(imagePath))
    return undefined;
  const packageDirectory = path.join(root, path.relative(root, imagePath).split(path.sep)[0] ?? '');
  if (!isDirectory(packageDirectory)) return undefined;
  return {
    imagePath,
    kind: 'windows_app_alias',
    readRoots: [packageDirectory],
    executionReadPaths: [alias],
  };
}

function collectInitialHostImageReadPaths(image: string, directory: string): string[] {
  const libraries = listDirectory(directory).filter(
    (file) => /\.(?:dll|manifest)$/i.test(file) && inspectEntry(file)?.isFile(),
  );
  return uniquePaths([image, ...libraries]);
}

/** A file that is not denied has no denied directory above it either. */
function findOpenFile(file: string, context: ImageContext): string | undefined {
  const real = context.platform === 'win32' && path.isAbsolute(file) && findRealFile(file);
  return real && isOpen(context, real) ? real : undefined;
}

function isOpen({ deniedPaths }: ImageContext, ...files: string[]): boolean {
  return !files.some((file) => isWithin(deniedPaths, file));
}

function isOnHostPath(file: string, { hostPathEntries }: ImageContext): boolean {
  const directory = findRealPath(path.dirname(file));
  return (
    !!directory &&
    hostPathEntries.some((entry) => isSamePath(findRealPath(entry) ?? entry, directory))
  );
}
