import { createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import * as tar from 'tar';
import { openPromise } from 'yauzl';
import { isInstallationPath, type RuntimeRelease } from './installation.ts';

type Release = Pick<RuntimeRelease, 'format' | 'archiveRoot'>;

const invalidPath = '运行时归档包含无效路径';

/** Extracts files and directories below the archive's root, and stops at the first entry of another kind. */
export async function writeHostRuntimeArchive(
  archive: string,
  destination: string,
  release: Release,
  stripRoot: boolean,
): Promise<void> {
  await mkdir(destination, { recursive: true });
  const write = release.format === 'zip' ? writeZip : writeTar;
  await write(archive, destination, release.archiveRoot, stripRoot);
}

async function writeTar(
  file: string,
  cwd: string,
  root: string,
  stripRoot: boolean,
): Promise<void> {
  let failure: string | undefined;
  await tar.extract({
    file,
    cwd,
    strict: true,
    preserveOwner: false,
    strip: stripRoot ? 1 : 0,
    filter: (name, entry) => {
      if (!splitEntryName(name, root)) failure ??= invalidPath;
      const isPlain = 'type' in entry && ['File', 'OldFile', 'Directory'].includes(entry.type);
      if (!isPlain) failure ??= '运行时归档包含不支持的链接或条目';
      return failure === undefined;
    },
  });
  if (failure) throw new Error(failure);
}

async function writeZip(
  file: string,
  destination: string,
  root: string,
  stripRoot: boolean,
): Promise<void> {
  const zip = await openPromise(file);
  try {
    for await (const entry of zip.eachEntry()) {
      const parts = splitEntryName(entry.fileName, root);
      if (!parts) throw new Error(invalidPath);
      const target = path.join(destination, ...parts.slice(stripRoot ? 1 : 0));
      const isDirectory = entry.fileName.endsWith('/');
      await mkdir(isDirectory ? target : path.dirname(target), { recursive: true });
      if (isDirectory) continue;
      await pipeline(
        await zip.openReadStreamPromise(entry),
        createWriteStream(target, { flags: 'wx' }),
      );
    }
  } finally {
    zip.close();
  }
}

function splitEntryName(name: string, root: string): string[] | undefined {
  const trimmed = name.replace(/\/$/, '');
  const parts = trimmed.split('/');
  return parts[0] === root && isInstallationPath(trimmed) ? parts : undefined;
}
