import { randomUUID } from 'node:crypto';
import { cp, rm } from 'node:fs/promises';
import * as z from 'zod';
import type { DownloadManager } from '../../runtimes/downloads/download-manager.ts';
import type { VmLayout } from '../vm-layout.ts';
import { bootLayerBytes, diskLayerBytes } from './vm-workspace.ts';

/** The MD5 digest only tells releases apart. Downloads are verified with SHA-256. */
export const layerSchema = z.object({
  url: z.url({ protocol: /^https?$/ }),
  md5: z.string().min(1),
  sha256: z.string().regex(/^[\da-f]{64}$/i),
});

type Layer = z.infer<typeof layerSchema>;

interface Context {
  layout: VmLayout;
  downloads: DownloadManager;
  signal: AbortSignal;
}

/** Downloads the kernel and the boot services into the workspace. */
export async function installBootLayer(layer: Layer, context: Context): Promise<void> {
  const { layout, downloads } = context;
  const staging = layout.getWorkspacePath('boot.partial');
  await withDownload(layer, 'boot.zip', bootLayerBytes, context, async (archive) => {
    try {
      await downloads.extractZip(archive, staging);
      await cp(staging, layout.getVirtualhostDir(), { recursive: true });
    } finally {
      await rm(staging, { recursive: true, force: true });
    }
  });
}

/** Downloads the disk image, which comes as a zip archive or compressed with Zstandard. */
export async function installDiskLayer(layer: Layer, context: Context): Promise<void> {
  const { layout, downloads } = context;
  const isZip = new URL(layer.url).pathname.endsWith('.zip');
  const name = isZip ? 'disk.zip' : `${layout.diskImageName}.zst`;
  await withDownload(layer, name, diskLayerBytes, context, (archive) =>
    isZip
      ? downloads.extractZip(archive, layout.getVirtualhostDir())
      : downloads.decompressZstdFile(archive, layout.getWorkspacePath(layout.diskImageName)),
  );
}

async function withDownload(
  { url, sha256: expectedSha256 }: Layer,
  resource: string,
  maxBytes: number,
  { layout, downloads, signal }: Context,
  unpack: (archive: string) => Promise<void>,
): Promise<void> {
  signal.throwIfAborted();
  const archive = layout.getWorkspacePath(resource);
  const downloadId = randomUUID();
  const cancel = (): void => downloads.cancel(downloadId);
  signal.addEventListener('abort', cancel);
  try {
    const options = { downloadId, maxBytes, expectedSha256, scene: 'vm_update', resource };
    const { success, error } = await downloads.download(url, archive, options);
    if (!success) throw new Error(error);
    await unpack(archive);
  } finally {
    signal.removeEventListener('abort', cancel);
    await rm(archive, { force: true });
  }
}
