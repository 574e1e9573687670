import type { Dirent } from 'node:fs';
import { readdir, readFile, rm, stat, utimes } from 'node:fs/promises';
import path from 'node:path';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import {
  getBrowserCrashDumpDirectory,
  getFatalArtifactDirectories,
  listFatalArtifacts,
  sanitizeNodeReport,
} from '../archive/crash-dumps.ts';

/** A file that a crash has left. */
interface FatalArtifact {
  dir: 'archived-crash-dumps' | 'archived-node-reports' | 'source-crash-dumps';
  file: string;
  mtimeMs: number;
}

/** A child process that runs out of memory again and again writes one each time. */
const maxNodeReports = 10;

/** Returns what crashes have left since the time. */
export async function findFreshFatalArtifacts(
  userData: string,
  sinceMs: number,
): Promise<FatalArtifact[]> {
  const { crashDumps, nodeReports } = getFatalArtifactDirectories(userData);
  const dumps = getBrowserCrashDumpDirectory(userData);
  const places = [
    { dir: 'archived-crash-dumps', directory: crashDumps, pattern: /\.dmp$/i },
    { dir: 'archived-node-reports', directory: nodeReports, pattern: /^report\..+\.json$/i },
    { dir: 'source-crash-dumps', directory: dumps, pattern: /\.dmp$/i },
  ] as const;
  const artifacts: FatalArtifact[] = [];
  for (const { dir, directory, pattern } of places) {
    for (const file of await listFiles(directory, pattern)) {
      const mtimeMs = (await stat(file).catch(() => undefined))?.mtimeMs ?? 0;
      if (mtimeMs >= sinceMs) artifacts.push({ dir, file: path.basename(file), mtimeMs });
    }
  }
  return artifacts;
}

async function listFiles(directory: string, pattern: RegExp): Promise<string[]> {
  const entries = await readdir(directory, { recursive: true, withFileTypes: true }).catch(
    (): Dirent[] => [],
  );
  return entries
    .filter((entry) => entry.isFile() && pattern.test(entry.name))
    .map(({ parentPath, name }) => path.join(parentPath, name));
}

/** Keeps the latest reports that the runtime has written, without the environment and the keys in it. */
export async function tidyNodeReports(userData = getDeviceUserDataDir()): Promise<void> {
  const { nodeReports } = getFatalArtifactDirectories(userData);
  const reports = await listFatalArtifacts(nodeReports, '.json');
  for (const [index, { fullPath: file }] of reports.entries()) {
    const content = index < maxNodeReports ? await readFile(file) : undefined;
    if (content && !content.includes('"environmentVariables"')) continue;
    const report = content && sanitizeNodeReport(content);
    // Nothing can be sent of a report that the crash has cut off.
    if (!report) await rm(file, { force: true });
    else {
      const { atime, mtime } = await stat(file);
      await writeFileAtomic(file, JSON.stringify(report, null, 2));
      await utimes(file, atime, mtime);
    }
  }
}
