import path from 'node:path';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { toShellPath, toWindowsPath } from '#platform/system/shell-paths.ts';

interface BashPathInput {
  platform: NodeJS.Platform;
  preferredPaths?: readonly string[];
  /** Variables such as JAVA_HOME, whose programs belong on the path. */
  configEnv?: NodeJS.ProcessEnv;
  /** May be in Windows or POSIX form. */
  requestPath?: string;
  runtimePaths?: readonly string[];
  basePath?: string;
  executionPathFilter?: (entry: string) => boolean;
  includeExistingShellPath?: boolean;
}

/** Returns the `PATH` of a sandboxed bash. */
export function buildVzxBashPathPolicy(input: BashPathInput): {
  path?: string;
  exportCommand: string | null;
  nativePathEntries: string[];
} {
  const { platform, configEnv = {}, executionPathFilter = () => true } = input;
  const candidates = [
    ...(input.preferredPaths ?? []),
    ...[configEnv.JAVA_HOME, configEnv.GOROOT].flatMap((root) =>
      root ? path.join(root, 'bin') : [],
    ),
    ...splitPath(input.requestPath, platform),
    ...(input.runtimePaths ?? []),
    ...splitPath(input.basePath, platform),
  ].filter((entry) => entry !== '' && executionPathFilter(entry));
  const keys = candidates.map((entry) =>
    platform === 'win32' ? toWindowsPath(entry).toLowerCase() : entry,
  );
  const nativePathEntries = candidates.filter(
    (_entry, index) => keys.indexOf(keys[index]!) === index,
  );
  if (nativePathEntries.length === 0) return { exportCommand: null, nativePathEntries };
  const entries = nativePathEntries.map((entry) => toShellPath(entry, platform));
  const words = [
    ...entries.map(quoteForBash),
    ...(input.includeExistingShellPath ? ['"$PATH"'] : []),
  ];
  return {
    path: entries.join(':'),
    exportCommand: `export PATH=${words.join(':')}`,
    nativePathEntries,
  };
}

/** Returns a `PATH` without the dispatchers, so that a relayed tool never finds one in place of itself. */
export function buildVzxCliSafePath(
  preferredEntry: string,
  currentPath = process.env.PATH ?? '',
  extraEntries: readonly string[] = [],
  binRoot = getDevizovevPath('bin'),
): string {
  const others = currentPath
    .split(path.delimiter)
    .filter(
      (entry) => !isPathInside(binRoot, path.resolve(entry.trim().replace(/^"(.*)"$/, '$1'))),
    );
  return [...new Set([preferredEntry, ...extraEntries, ...others])]
    .filter(Boolean)
    .join(path.delimiter);
}

function splitPath(value: string | undefined, platform: NodeJS.Platform): string[] {
  if (!value) return [];
  if (platform !== 'win32') return value.split(':');
  if (value.includes(';') || /^[a-z]:[\\/]/i.test(value)) return value.split(';');
  return value.split(':').map(toWindowsPath);
}
