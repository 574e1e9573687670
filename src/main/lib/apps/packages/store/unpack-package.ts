import { mkdir, open, readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { syncDirectory } from '#main/lib/system/atomic-file.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  type AppPackageLimits,
  MAX_PACKAGE_SKILLS_BYTES,
  PACKAGE_SKILLS_FOLDER,
} from '../../constants.ts';
import { extractFiles } from '../archive/read-archive.ts';
import type { ArchiveSnapshot } from '../archive/snapshots.ts';
import { AppPackageError } from '../errors.ts';
import type { PackageEntry } from '../inspect.ts';
import { type ManagedSkillsRecord, writeManagedSkills } from '../skills/managed-skills.ts';
import { parseSkillMarkdown } from '../skills/skill-markdown.ts';

const maxConcurrentFlushes = 4;

/** Unpacks a checked package, with copies of its skills that can be verified later. */
export async function unpackPackage(
  snapshot: ArchiveSnapshot,
  target: string,
  entries: readonly PackageEntry[],
  releaseVersion: string,
  limits: AppPackageLimits,
  signal: AbortSignal | undefined,
): Promise<ManagedSkillsRecord | undefined> {
  await mkdir(target, { mode: 0o700 });
  const files = entries.filter(({ kind }) => kind === 'file');
  const targets = new Map(files.map((file) => [file.archivePath, file.packagePath]));
  await extractFiles(snapshot.path, limits, target, targets, signal);
  const managedSkills = await writeSkills(target, files, releaseVersion);
  await syncTree(target);
  return managedSkills;
}

async function writeSkills(
  packageRoot: string,
  files: readonly PackageEntry[],
  releaseVersion: string,
): Promise<ManagedSkillsRecord | undefined> {
  const skills = new Map<string, { path: string; content: Buffer }[]>();
  let size = 0;
  for (const { packagePath, uncompressedSize } of files) {
    if (!packagePath.startsWith(PACKAGE_SKILLS_FOLDER)) continue;
    const [id = '', ...rest] = packagePath.slice(PACKAGE_SKILLS_FOLDER.length).split('/');
    if (rest.length === 0) continue;
    size += uncompressedSize;
    if (size > MAX_PACKAGE_SKILLS_BYTES) throw invalidSkill(id, '应用技能的总大小超过上限。');
    const content = await readFile(path.join(packageRoot, packagePath));
    skills.set(id, [...(skills.get(id) ?? []), { path: rest.join('/'), content }]);
  }
  if (skills.size === 0) return undefined;
  for (const [id, skillFiles] of skills) assertSkill(id, skillFiles);
  return writeManagedSkills(packageRoot, {
    releaseVersion,
    skills: Array.from(skills, ([id, skillFiles]) => ({ id, files: skillFiles })),
  });
}

function assertSkill(id: string, files: readonly { path: string; content: Buffer }[]): void {
  const document = files.find((file) => file.path === 'SKILL.md');
  try {
    parseSkillMarkdown(document?.content.toString('utf8') ?? '', id);
  } catch (error) {
    throw invalidSkill(id, errorMessage(error), error);
  }
}

function invalidSkill(id: string, message: string, cause?: unknown): AppPackageError {
  const details = { packagePath: `${PACKAGE_SKILLS_FOLDER}${id}/SKILL.md` };
  return new AppPackageError('APP_PACKAGE_INVALID', 'install', message, { details, cause });
}

/** Flushes everything below a directory. This is much faster than flushing each file as soon as it is written. */
async function syncTree(directory: string): Promise<void> {
  const entries = await readdir(directory, { recursive: true, withFileTypes: true });
  await mapWithConcurrency(entries, maxConcurrentFlushes, async (entry) => {
    const file = path.join(entry.parentPath, entry.name);
    if (entry.isDirectory()) {
      await syncDirectory(file);
      return;
    }
    // Windows flushes only what is open for writing.
    const handle = await open(file, 'r+');
    await handle.sync().finally(() => handle.close());
  });
  await syncDirectory(directory);
}
