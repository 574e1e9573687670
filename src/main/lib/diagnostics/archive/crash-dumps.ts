import { constants } from 'node:fs';
import { copyFile, mkdir, readdir, rm, stat, utimes } from 'node:fs/promises';
import path from 'node:path';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';

/** More would fill the disk after a while. */
const maxArchivedDumps = 10;

export interface FatalArtifact {
  name: string;
  fullPath: string;
  size: number;
  modifiedAt: number;
}

/** Returns where crash dumps and the runtime's reports are kept after a crash. */
export function getFatalArtifactDirectories(userData: string): {
  crashDumps: string;
  nodeReports: string;
} {
  const directory = path.join(userData, 'fatal-artifacts');
  return {
    crashDumps: path.join(directory, 'crash-dumps'),
    nodeReports: path.join(directory, 'node-reports'),
  };
}

/** Returns where the browser writes the crash dumps of its processes, and later deletes them. */
export function getBrowserCrashDumpDirectory(userData: string): string {
  return path.join(userData, 'shell', 'browser', 'pending');
}

/** Lists the files with the extension, newest first. */
export async function listFatalArtifacts(
  directory: string,
  extension: string,
): Promise<FatalArtifact[]> {
  const names = await readdir(directory).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  });
  const artifacts = await Promise.all(
    names
      .filter((name) => name.toLowerCase().endsWith(extension))
      .map(async (name) => {
        const fullPath = path.join(directory, name);
        const found = await stat(fullPath).catch(() => undefined);
        return { name, fullPath, size: found?.size ?? 0, modifiedAt: found?.mtimeMs ?? 0 };
      }),
  );
  return artifacts.toSorted((a, b) => b.modifiedAt - a.modifiedAt);
}

/**
 * Copies new crash dumps to the archive directory, where the browser does not delete them, and returns the copies. Only
 * the latest dumps stay there. Failures are added to `errors`.
 */
export async function archivePendingCrashDumps(
  sourceDirectory: string,
  archiveDirectory: string,
  errors: string[] = [],
): Promise<string[]> {
  await mkdir(archiveDirectory, { recursive: true, mode: 0o700 });
  const archived: string[] = [];
  const dumps = await listFatalArtifacts(sourceDirectory, '.dmp');
  for (const { name, fullPath: source } of dumps.slice(0, maxArchivedDumps)) {
    const destination = path.join(archiveDirectory, name);
    if (await pathExists(destination)) continue;
    const temporary = `${destination}.${process.pid}.tmp`;
    let isCopied = false;
    try {
      const { atime, mtime } = await stat(source);
      await copyFile(source, temporary, constants.COPYFILE_EXCL);
      isCopied = true;
      await renameWithRetry(temporary, destination);
      archived.push(destination);
      await utimes(destination, atime, mtime).catch((error: unknown) => {
        errors.push(`preserve mtime ${destination}: ${errorMessage(error)}`);
      });
    } catch (error) {
      if (isCopied || errorCode(error) !== 'EEXIST') await rm(temporary, { force: true });
      errors.push(`archive ${source}: ${errorMessage(error)}`);
    }
  }
  const outdated = (await listFatalArtifacts(archiveDirectory, '.dmp')).slice(maxArchivedDumps);
  await Promise.all(outdated.map(({ fullPath }) => rm(fullPath, { force: true })));
  return archived;
}

/**
 * Removes the environment and the command lines from a report of the runtime. Returns undefined for a report that the
 * crash cut off, since they could still be in it.
 */
export function sanitizeNodeReport(
  bytes: Buffer<ArrayBuffer>,
): Record<string, unknown> | undefined {
  const report = parseJson(bytes.toString());
  return isRecord(report) ? withoutSurroundings(report) : undefined;
}

function withoutSurroundings(source: Record<string, unknown>): Record<string, unknown> {
  const { environmentVariables: _, ...report } = source;
  const { header, workers } = report;
  if (isRecord(header)) {
    const { commandLine: __, ...rest } = header;
    report.header = rest;
  }
  // Each worker thread has a report of its own.
  if (Array.isArray(workers)) {
    report.workers = workers.map((worker) =>
      isRecord(worker) ? withoutSurroundings(worker) : null,
    );
  }
  return report;
}
