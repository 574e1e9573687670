import { lstat, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { parseJson } from '#shared/json.ts';
import { installFolders } from './artifact-paths.ts';
import { refuse } from './failures.ts';
import { artifactSetSha256, isArtifactSet } from './model-manifest.ts';
import type { ArtifactManifest, ArtifactPaths } from './types.ts';
import { assertRuntimeFile } from './verification.ts';

const sha256 = z.string().regex(/^[\da-f]{64}$/);
const readyReceiptSchema = z.strictObject({
  schemaVersion: z.literal(1),
  manifestId: z.string(),
  manifestVersion: z.string(),
  runtimeArtifactSha256: sha256,
  runtimeExecutableSha256: sha256,
  modelArtifactSha256: sha256,
  artifactSetSha256: sha256.optional(),
});

type ReadyReceipt = z.output<typeof readyReceiptSchema>;

const maxReceiptBytes = 16 * 1024;

/** Throws unless the directory holds the executable and all files that it needs. */
export async function assertRuntimeLayout(
  root: string,
  manifest: ArtifactManifest,
  signal: AbortSignal | undefined,
  beforeEach?: () => Promise<void>,
): Promise<void> {
  for (const file of [expectedExecutable(manifest), ...manifest.runtime.requiredFiles]) {
    await beforeEach?.();
    await assertRuntimeFile({ ...file, root, label: 'Runtime artifact' }, signal);
  }
}

export function expectedExecutable({ runtime }: ArtifactManifest) {
  const { executableRelativePath: relativePath, executableFormat, archive } = runtime;
  const isSingleFile = archive === 'none';
  const expected = runtime.executableSha256 ?? (isSingleFile ? runtime.sha256 : undefined);
  const sizeBytes = runtime.executableSizeBytes ?? (isSingleFile ? runtime.sizeBytes : undefined);
  if (!expected) throw refuse('Runtime executable SHA-256 is required');
  return { relativePath, sha256: expected, sizeBytes, executableFormat };
}

function readyReceiptFor(manifest: ArtifactManifest): ReadyReceipt {
  return {
    schemaVersion: 1,
    manifestId: manifest.id,
    manifestVersion: manifest.version,
    runtimeArtifactSha256: manifest.runtime.sha256,
    runtimeExecutableSha256: expectedExecutable(manifest).sha256,
    modelArtifactSha256: manifest.model.sha256,
    ...(isArtifactSet(manifest) && { artifactSetSha256: artifactSetSha256(manifest) }),
  };
}

export async function holdsReadyReceipt(
  { rootDir }: ArtifactPaths,
  manifest: ArtifactManifest,
): Promise<boolean> {
  const file = installFolders(rootDir).receipt;
  const found = await lstat(file);
  if (!found.isFile() || found.size > maxReceiptBytes) return false;
  const receipt = readyReceiptSchema.safeParse(parseJson(await readFile(file, 'utf8')));
  const expected = JSON.stringify(readyReceiptFor(manifest));
  return receipt.success && JSON.stringify(receipt.data) === expected;
}

/** Replaces the receipt atomically. Callers must have verified the installation. */
export async function placeReadyReceipt(
  { rootDir }: ArtifactPaths,
  manifest: ArtifactManifest,
): Promise<void> {
  const { receipt } = installFolders(rootDir);
  await writeFileAtomic(receipt, `${JSON.stringify(readyReceiptFor(manifest))}\n`, {
    temporaryPrefix: `${path.basename(receipt)}.`,
  });
}
