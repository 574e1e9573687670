import { existsSync } from 'node:fs';
import path from 'node:path';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';

export interface ImageRuntimePaths {
  runtimeRoot: string;
  executable: string;
  workerPath: string;
}

/** Returns the packaged runtime where there is one, and otherwise this process's own Node. */
export function resolveImageRuntimePaths(): ImageRuntimePaths {
  const root = applicationDirectory();
  const workerPath = path.join(root, 'dist/main/image-runtime-worker.js');
  const own = { runtimeRoot: root, executable: process.execPath, workerPath };
  return resolveLinuxImageRuntimePaths(path.join(root, 'resources')) ?? own;
}

function resolveLinuxImageRuntimePaths(
  resources: string,
  { platform, arch, env } = process,
): ImageRuntimePaths | undefined {
  if (platform !== 'linux' || (arch !== 'x64' && arch !== 'arm64')) return undefined;
  const packaged = path.join(resources, 'image-runtime');
  const [runtimeRoot, workerPath] = existsSync(packaged)
    ? [packaged, path.join(resources, 'image-runtime-worker.js')]
    : [env.NUVIKWORK_LINUX_IMAGE_RUNTIME_ROOT, env.NUVIKWORK_LINUX_IMAGE_RUNTIME_WORKER];
  if (!runtimeRoot || !workerPath) return undefined;
  return { runtimeRoot, executable: path.join(runtimeRoot, 'bin', 'node'), workerPath };
}
