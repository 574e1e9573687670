import type { BigIntStats } from 'node:fs';
import { copyFile, lstat, rm } from 'node:fs/promises';
import path from 'node:path';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { createTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { errorCode } from '#shared/errors.ts';
import type { InstalledArtifacts, LocalArchitecture } from '../artifacts/types.ts';
import { joinInside } from '../artifacts/verification.ts';
import { vcRuntimeLibraries } from './windows-prerequisites.ts';

type DirectoryIdentity = Pick<BigIntStats, 'dev' | 'ino' | 'birthtimeNs'>;

/** The Visual C++ libraries of one launch, on a computer that has none of its own. */
export interface ManagedVcRuntime {
  directory: string;
  identity: DirectoryIdentity;
}

/**
 * Copies the Visual C++ libraries that the runtime's archive contains to a directory that the server's search path can
 * name. Returns nothing if the archive lacks one of them.
 */
export async function installManagedVcRuntime(
  architecture: LocalArchitecture,
  { runtimeRoot, manifest }: Pick<InstalledArtifacts, 'runtimeRoot' | 'manifest'>,
): Promise<ManagedVcRuntime | undefined> {
  const files = vcRuntimeLibraries[architecture].map((library) =>
    manifest.runtime.requiredFiles.find(
      ({ relativePath }) => path.posix.basename(relativePath).toLowerCase() === library,
    ),
  );
  if (!files.every((file) => file !== undefined)) return undefined;
  const directory = await createTemporaryDirectory('nuvikwork-vc-runtime-');
  const identity = await lstat(directory, { bigint: true });
  try {
    for (const file of files) {
      const copy = path.join(directory, path.posix.basename(file.relativePath));
      await copyFile(joinInside(runtimeRoot, file.relativePath), copy);
      if ((await sha256OfFile(copy)) === file.sha256) continue;
      throw new Error(`Managed VC++ runtime library is damaged: ${file.relativePath}`);
    }
  } catch (error) {
    await removeManagedVcRuntimeTempDirectory(directory, identity);
    throw error;
  }
  return { directory, identity };
}

/** Removes the directory. Throws if another one has taken its place. */
export async function removeManagedVcRuntimeTempDirectory(
  directory: string,
  identity: DirectoryIdentity,
): Promise<void> {
  try {
    const current = await lstat(directory, { bigint: true });
    const isSame =
      current.isDirectory() &&
      current.dev === identity.dev &&
      current.ino === identity.ino &&
      current.birthtimeNs === identity.birthtimeNs;
    if (!isSame) {
      throw new Error('Managed VC++ runtime temporary directory identity changed; cleanup refused');
    }
    await rm(directory, { recursive: true, maxRetries: 3 });
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}
