import { lstatSync } from 'node:fs';
import { lstat, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import type { RenameRetryPolicy } from '#platform/system/rename-retry.ts';

export const runtimeKinds = ['python', 'node'] as const;
export type RuntimeKind = (typeof runtimeKinds)[number];

export interface RuntimeRelease {
  version: string;
  url: string;
  format: 'tar.gz' | 'zip';
  archiveRoot: string;
  /** A release without a digest is never downloaded. */
  sha256?: string;
}

/** A virus scanner may hold freshly written files for a while. */
export const scannerRenameRetry: RenameRetryPolicy = {
  delaysMs: [100, 300, 1000, 3000],
  codes: ['EPERM', 'EBUSY', 'EACCES'],
};

const markerSchema = z.object({
  schemaVersion: z.literal(1),
  kind: z.enum(runtimeKinds),
  files: z.array(z.string().refine(isInstallationPath)),
});
type InstallationMarker = z.infer<typeof markerSchema>;

/** Returns whether a path with "/" between its parts stays below its root on every platform. */
export function isInstallationPath(relativePath: string): boolean {
  return relativePath.split('/').every((part) => /^[^\\\0<>:"|?*]*[^\\\0<>:"|?*. ]$/.test(part));
}

export async function readInstallationMarker(
  file: string,
  kind: RuntimeKind,
): Promise<InstallationMarker> {
  const isFile = (await lstat(file)).isFile();
  const marker = isFile && markerSchema.safeParse(JSON.parse(await readFile(file, 'utf8'))).data;
  if (!marker || marker.kind !== kind) throw new Error('运行时安装清单无效');
  return marker;
}

export function saveInstallationMarker(file: string, marker: InstallationMarker): Promise<void> {
  return writeFileAtomic(file, JSON.stringify(marker), { renameRetry: scannerRenameRetry });
}

/** Throws if the way to the path passes a link or a file. The agent may have written to these directories. */
export function inspectPath(
  root: string,
  relativePath: string,
  message = '运行时安装路径包含链接或非目录条目',
): void {
  const parts = relativePath.split('/');
  for (let depth = 1; depth <= parts.length; depth++) {
    const stats = lstatSync(path.join(root, ...parts.slice(0, depth)), { throwIfNoEntry: false });
    if (!stats) return;
    if (stats.isSymbolicLink() || (depth < parts.length && !stats.isDirectory()))
      throw new Error(message);
  }
}
