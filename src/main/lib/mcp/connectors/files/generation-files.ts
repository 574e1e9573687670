import type { BigIntStats } from 'node:fs';
import { lstat, mkdir } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { IdentityMcpConfigPaths } from '#main/lib/data/paths/static-paths.ts';
import { syncDirectory, writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { readBoundedFile } from '#main/lib/system/claim-files/bounded-read.ts';
import { assertClaimPhysicalDirectory } from '#main/lib/system/claim-files/source-root.ts';
import { canonicalJsonDigest, sha256Hex } from '#main/lib/system/digest.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CustomMcpConfig, ServerConfigs } from '../config-merge.ts';
import { ConnectorError } from '../connector-error.ts';
import { parseCustomConfig } from './shared-custom-file.ts';

interface McpConfigDocuments {
  custom: CustomMcpConfig;
  /** The built-in connectors, by id. */
  builtin: ServerConfigs;
}

interface McpConfigBytes {
  custom?: Buffer;
  builtin?: Buffer;
  copyManifest?: Buffer;
}

export interface DecodedGeneration extends McpConfigDocuments {
  /** The name that these files have at the base location. */
  baseDigest: string;
  /** Names the claim job that copied the files, and their digest at that time. */
  copyBinding?: string;
}

const copyManifestSchema = z.object({
  jobId: z.string().regex(/^[1-9]\d*$/),
  digest: z.string().regex(/^[a-f0-9]{64}$/),
});

/** Returns a digest that changes when either file changes, appears or disappears. */
export function mcpConfigFileDigest({ custom, builtin }: McpConfigBytes): string {
  return canonicalJsonDigest([custom, builtin].map((bytes) => (bytes ? sha256Hex(bytes) : null)));
}

/** Durably writes both files into the directory named by their digest, and returns the digest. */
export async function publishMcpConfigFiles(
  documents: McpConfigDocuments,
  resolvePaths: (digest: string) => Omit<IdentityMcpConfigPaths, 'copyManifest'>,
): Promise<string> {
  const custom = Buffer.from(JSON.stringify(documents.custom, null, 2));
  const builtin = Buffer.from(JSON.stringify(documents.builtin, null, 2));
  const digest = mcpConfigFileDigest({ custom, builtin });
  const paths = resolvePaths(digest);
  const directories = listDirectoriesUpTo(paths.sdkRoot, path.dirname(paths.builtin));
  await publishFile(paths.custom, custom);
  await publishFile(paths.builtin, builtin);
  for (const directory of directories) await syncDirectory(directory);
  return digest;
}

/** Writes an immutable file. Throws if it already exists with other content. */
async function publishFile(file: string, bytes: Buffer): Promise<void> {
  const existing = await readFileAsync(file);
  if (existing?.equals(bytes)) return;
  if (existing) throw new ConnectorError('IDENTITY_CONNECTOR_FILE_CONFLICT');
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  assertClaimPhysicalDirectory(path.dirname(file));
  await writeFileAtomic(file, bytes);
}

/** Returns undefined for a missing file. Throws for links, and for a file that changes while it is read. */
export async function readFileAsync(
  file: string,
  assertCurrent = (): void => {},
): Promise<Buffer | undefined> {
  assertCurrent();
  const before = await readStats(file);
  assertCurrent();
  if (!before) return undefined;
  if (!isUnsharedFile(before)) throw new ConnectorError('IDENTITY_CONNECTOR_UNSAFE_SOURCE');
  const bytes = await readBoundedFile(file, null, assertCurrent);
  const after = await readStats(file);
  const isSame =
    after !== undefined &&
    isUnsharedFile(after) &&
    (['dev', 'ino', 'size', 'mtimeNs'] as const).every((field) => after[field] === before[field]);
  if (!isSame) throw new ConnectorError('IDENTITY_CONNECTOR_FILE_CHANGED');
  return bytes;
}

/** Checks the files against their generation's name and the copy manifest, and parses them. */
export function decodeMcpConfigFiles(
  files: McpConfigBytes,
  generation: string | null,
): DecodedGeneration {
  const { custom, builtin, copyManifest } = files;
  const digest = mcpConfigFileDigest(files);
  const baseDigest = `base:${digest}`;
  const isBase = generation === null || generation.startsWith('base:');
  const manifest =
    copyManifest && copyManifestSchema.safeParse(parseJson(copyManifest.toString())).data;
  const matchesManifest = !copyManifest || (manifest && (!isBase || manifest.digest === digest));
  const matchesName = isBase
    ? generation === null || generation === baseDigest
    : custom && builtin && generation === digest;
  if (!matchesManifest || !matchesName) throw new ConnectorError('IDENTITY_CONNECTOR_FILE_CHANGED');
  const group: unknown = builtin ? JSON.parse(builtin.toString()) : {};
  assertConnectorGroup(group);
  return {
    custom: custom ? parseCustomConfig(custom.toString()) : {},
    builtin: group,
    baseDigest,
    copyBinding: manifest && `${manifest.jobId}:${manifest.digest}`,
  };
}

function assertConnectorGroup(group: unknown): asserts group is ServerConfigs {
  if (isRecord(group) && Object.values(group).every(isRecord)) return;
  throw new ConnectorError('IDENTITY_CONNECTOR_INVALID_CONFIG');
}

async function readStats(file: string): Promise<BigIntStats | undefined> {
  assertClaimPhysicalDirectory(path.dirname(file));
  try {
    return await lstat(file, { bigint: true });
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

function isUnsharedFile(stats: BigIntStats): boolean {
  return stats.isFile() && stats.nlink === 1n;
}

function listDirectoriesUpTo(root: string, directory: string): string[] {
  if (directory === root) return [root];
  const parent = path.dirname(directory);
  if (parent === directory) throw new ConnectorError('IDENTITY_CONNECTOR_UNSAFE_SOURCE');
  return [directory, ...listDirectoriesUpTo(root, parent)];
}
