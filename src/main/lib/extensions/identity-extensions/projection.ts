import { existsSync } from 'node:fs';
import { mkdir, rename, rm, utimes } from 'node:fs/promises';
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { IdentityExtensionStore } from './identity-extension-store.ts';

const completeName = '.complete';
const nameLength = 50;

interface ProjectionContent {
  pluginName: string;
  /** Changes with the files of the extension. */
  contentDigest: string;
  /** Changes when other extensions of the identity become active. */
  activationDigest: string;
}

export interface ProjectionPublication extends ProjectionContent {
  scope: LocalIdentityScope;
  /** Writes the prepared copy into an empty directory. */
  write: (directory: string) => Promise<void>;
  /** Receives the time that the publication took. */
  onTimed?: (durationMs: number) => void;
}

/** Returns the text that identifies a projection. Equal texts share one directory. */
function createDescriptor(scope: LocalIdentityScope, content: ProjectionContent): string {
  return JSON.stringify({
    version: 5,
    identityDigest: sha256Hex(scope.identityKey),
    identityVersion: scope.identityVersion,
    activationDigest: content.activationDigest,
    pluginName: content.pluginName,
    contentDigest: content.contentDigest,
  });
}

/** Returns a directory name that is short enough for Windows. */
export function toProjectionDirectoryName(descriptor: string): string {
  return BigInt(`0x${sha256Hex(descriptor)}`)
    .toString(36)
    .padStart(nameLength, '0');
}

/** Returns the directory of the extension's prepared copy, which is written only if there is none yet. */
export async function publishIdentityExtensionProjection(
  store: Pick<IdentityExtensionStore, 'projectionRoot'>,
  { scope, write, onTimed, ...content }: ProjectionPublication,
): Promise<string> {
  const startedAt = performance.now();
  const descriptor = createDescriptor(scope, content);
  const root = store.projectionRoot(scope);
  const directory = path.join(root, toProjectionDirectoryName(descriptor));
  try {
    if (existsSync(path.join(directory, completeName))) {
      const now = new Date();
      // Old projections are removed by their time of last use.
      await utimes(directory, now, now).catch(() => {});
    } else {
      await build(root, directory, descriptor, write);
    }
    assertLocalIdentityScope(scope);
    return directory;
  } finally {
    onTimed?.(performance.now() - startedAt);
  }
}

async function build(
  root: string,
  directory: string,
  descriptor: string,
  write: (directory: string) => Promise<void>,
): Promise<void> {
  const building = path.join(root, `.new-${randomUUID()}`);
  try {
    await mkdir(building, { recursive: true, mode: 0o700 });
    await write(building);
    await writeFileAtomic(path.join(building, completeName), descriptor);
    await rename(building, directory);
  } catch (error) {
    // Another preparation of the same content may have finished first.
    const isTaken = ['EEXIST', 'ENOTEMPTY', 'EPERM'].includes(errorCode(error) ?? '');
    if (!isTaken || !existsSync(path.join(directory, completeName))) throw error;
  } finally {
    await rm(building, { recursive: true, force: true });
  }
}
