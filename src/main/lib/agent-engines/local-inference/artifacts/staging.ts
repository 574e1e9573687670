import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { refuse } from './failures.ts';
import { removeTree } from './install-root.ts';
import { modelArtifactFiles, runtimeArtifactFiles } from './model-manifest.ts';
import type { ArtifactFile, ArtifactManifest } from './types.ts';
import { isPlainDirectoryChain } from './verification.ts';

/** Removes what was downloaded for another manifest. */
export async function discardOtherDownloads(
  staging: string,
  manifest: ArtifactManifest,
): Promise<void> {
  const files = [...runtimeArtifactFiles(manifest), ...modelArtifactFiles(manifest)];
  const kept = new Set(files.map((file) => stagedName(file).toLowerCase()));
  const visit = async (prefix: string): Promise<void> => {
    const entries = await readdir(path.join(staging, prefix), { withFileTypes: true }).catch(
      () => [],
    );
    for (const entry of entries) {
      const name = path.posix.join(prefix, entry.name);
      if (entry.isDirectory()) await visit(name);
      else if (!kept.has(name.toLowerCase())) await removeTree(path.join(staging, name));
    }
  };
  await visit('');
}

/** Returns where the file is downloaded to, and creates the directory. */
export async function stagedPath(staging: string, file: ArtifactFile): Promise<string> {
  const target = path.join(staging, stagedName(file));
  if (!(await isPlainDirectoryChain(path.dirname(target), undefined, true))) {
    throw refuse('Local inference staging directory must be a regular directory');
  }
  return target;
}

function stagedName({ kind, relativePath, fileName }: ArtifactFile): string {
  return `${kind}/${relativePath ?? fileName}`;
}
