import { mkdir } from 'node:fs/promises';
import { Archive, kindOf } from '#platform/reader-process/archive.ts';
import { isInstallationPath, type RuntimeRelease } from './installation.ts';

type Release = Pick<RuntimeRelease, 'format' | 'archiveRoot'>;

/** Extracts the files and directories below the archive's root. Throws before if there are entries of another kind. */
export async function writeHostRuntimeArchive(
  file: string,
  destination: string,
  release: Release,
  stripRoot: boolean,
): Promise<void> {
  const archive = await Archive.open(file, { format: release.format === 'zip' ? 'zip' : 'tar' });
  const files = archive.entries.map((entry) => {
    const parts = splitEntryName(entry.name, release.archiveRoot);
    if (!parts) throw new Error('运行时归档包含无效路径');
    if (kindOf(entry) === 'other') throw new Error('运行时归档包含不支持的链接或条目');
    return [entry, parts.slice(stripRoot ? 1 : 0).join('/')] as const;
  });
  await mkdir(destination, { recursive: true });
  await archive.unpack(destination, files);
}

function splitEntryName(name: string, root: string): string[] | undefined {
  const trimmed = name.replace(/\/$/, '');
  const parts = trimmed.split('/');
  return parts[0] === root && isInstallationPath(trimmed) ? parts : undefined;
}
