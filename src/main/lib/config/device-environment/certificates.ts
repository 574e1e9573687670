import { chmod, mkdir, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Returns the certificate blocks of a PEM text. Throws if there are none. */
export function parseCaCertBlocks(pem: string): string[] {
  const blocks = pem.match(/-----BEGIN CERTIFICATE-----[^]+?-----END CERTIFICATE-----/g);
  if (!blocks) throw new Error('No PEM certificate found');
  return blocks;
}

/** Reads the file named in `NODE_EXTRA_CA_CERTS`. Logs a warning and returns undefined if it is invalid. */
export async function readOptionalCaCertFile(
  filePath: string,
  log: CategoryLogger,
): Promise<{ filePath: string; blocks: string[] } | undefined> {
  let stage = 'path';
  try {
    if (!path.isAbsolute(filePath)) throw new Error('NODE_EXTRA_CA_CERTS must be an absolute path');
    if (!(await stat(filePath)).isFile()) {
      throw new Error('NODE_EXTRA_CA_CERTS must point to a regular file');
    }
    stage = 'read';
    const pem = await readFile(filePath, 'utf8');
    stage = 'parse';
    return { filePath, blocks: parseCaCertBlocks(pem) };
  } catch (error) {
    log.warn('Ignoring invalid local extra CA certificate for SDK runtime', {
      caCertsPath: filePath,
      stage,
      error: errorMessage(error),
      code: errorCode(error),
    });
    return undefined;
  }
}

/** Returns the directory of the generated certificate bundles. */
export function getCaCertDir(): string {
  return getDeviceDataPath('ca-certs');
}

/**
 * Writes the profile's certificates to a content-addressed file and returns its path, for programs that need
 * one.
 */
async function persistProfileCaCertFile(
  pem: string,
  first: readonly string[] = [],
  directory = getCaCertDir(),
): Promise<string> {
  const bundle = `${[...first, ...parseCaCertBlocks(pem)].join('\n')}\n`;
  const file = path.join(directory, `ca-${sha256Hex(bundle.trimEnd()).slice(0, 16)}.pem`);
  await mkdir(directory, { recursive: true, mode: 0o700 });
  const existing = await readFile(file, 'utf8').catch(() => undefined);
  if (existing === bundle) await chmod(file, 0o600);
  else await writeFileAtomic(file, bundle);
  return file;
}

/**
 * Returns the variable with which Node programs trust the profile's authorities besides those in `ownFile`, the
 * user's own file. A bundle that cannot be written is left out.
 */
export async function buildProfileCaEnvironment(
  pem: string | undefined,
  ownFile: string | undefined,
  log: CategoryLogger,
  directory?: string,
): Promise<{ NODE_EXTRA_CA_CERTS?: string }> {
  if (!pem) return {};
  const own = ownFile ? await readOptionalCaCertFile(ownFile, log) : undefined;
  try {
    return { NODE_EXTRA_CA_CERTS: await persistProfileCaCertFile(pem, own?.blocks, directory) };
  } catch (error) {
    log.warn('Failed to store the profile certificates', { error: errorMessage(error) });
    return {};
  }
}
