import path from 'node:path';
import { refuse } from './failures.ts';
import { validateArtifactManifest } from './model-manifest.ts';
import type { ArtifactManifest, ArtifactPaths } from './types.ts';
import { joinInside } from './verification.ts';
import { normalizeLocalWindowsDirectory } from './windows-paths.ts';

/** Returns the normalised install root. Throws unless it is an absolute path below a drive of this computer. */
export function resolveInstallRoot(directory: string, platform = process.platform): string {
  const rules = platform === 'win32' ? path.win32 : path.posix;
  const root = rules.resolve(
    platform === 'win32'
      ? normalizeLocalWindowsDirectory(directory, 'Install directory')
      : directory,
  );
  if (rules.isAbsolute(directory) && root !== rules.parse(root).root) return root;
  throw refuse('Install directory must be an absolute path to a folder');
}

export function resolveArtifactPaths(
  manifest: ArtifactManifest,
  installRoot: string,
): ArtifactPaths {
  const { runtime, model } = validateArtifactManifest(manifest);
  const rootDir = resolveInstallRoot(installRoot);
  const runtimeRoot = path.join(rootDir, 'runtime');
  const { staging, model: modelRoot } = installFolders(rootDir);
  return {
    rootDir,
    runtimeRoot,
    runtimePath: joinInside(runtimeRoot, runtime.executableRelativePath),
    modelPath: joinInside(modelRoot, model.relativePath ?? model.fileName),
    runtimeArchivePath:
      runtime.archive === 'none'
        ? null
        : joinInside(path.join(staging, 'runtime'), runtime.fileName),
  };
}

export function installFolders(rootDir: string): {
  model: string;
  staging: string;
  receipt: string;
} {
  return {
    model: path.join(rootDir, 'model'),
    staging: path.join(rootDir, 'staging'),
    receipt: path.join(rootDir, 'ready.json'),
  };
}
