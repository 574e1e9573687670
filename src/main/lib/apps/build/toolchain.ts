import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { AppBuildError } from './errors.ts';

const downloadTimeoutMs = 120_000;
const maxDownloadBytes = 100 * 1024 * 1024;
const unpackLimits = { maxEntries: 20_000, maxBytes: 1024 * 1024 * 1024 };

/** The program of a toolchain, which turns sources into the contents of a package. */
export const TOOLCHAIN_PROGRAM = 'build.mjs';

const toolchainSchema = z.object({
  /** A zip archive with the program `build.mjs`. */
  url: z.url({ protocol: /^https$/ }),
  sha256: z.string().regex(/^[\da-f]{64}$/),
});

export type AppToolchain = z.infer<typeof toolchainSchema>;

/** The toolchain of local builds. Nothing can be built until somebody names one. */
export const appBuildsSetting = defineSetting({
  key: 'appBuilds',
  schema: z.object({ toolchain: toolchainSchema.optional() }),
  default: {},
  scope: 'device',
});

/** Returns the archive at the address. Throws unless it has the expected digest. */
export async function downloadAppBuildToolchain(
  url: string,
  expectedSha256: string,
  signal: AbortSignal,
  fetch: NetworkFetch,
): Promise<Buffer> {
  const response = await fetch(url, {
    redirect: 'error',
    signal: AbortSignal.any([signal, AbortSignal.timeout(downloadTimeoutMs)]),
  });
  if (!response.ok) {
    await response.body?.cancel();
    const message = `工具链下载失败：HTTP ${response.status}`;
    throw new AppBuildError('APP_BUILD_UNAVAILABLE', message);
  }
  const archive = await readBoundedBody(response, maxDownloadBytes).catch((error: unknown) => {
    if (!hasErrorCode(error, 'BODY_TOO_LARGE')) throw error;
    throw new AppBuildError('APP_BUILD_INVALID', '工具链下载超过大小限制', error);
  });
  if (sha256Hex(archive) === expectedSha256) return Buffer.from(archive);
  throw new AppBuildError('APP_BUILD_INVALID', '工具链下载 SHA-256 不匹配');
}

/** Returns the directory of the unpacked toolchain, which is downloaded for the first build. */
export async function prepareToolchain(
  { url, sha256 }: AppToolchain,
  parent: string,
  signal: AbortSignal,
  fetch: NetworkFetch,
): Promise<string> {
  const directory = path.join(parent, `toolchain-${sha256}`);
  if (existsSync(directory)) return directory;
  const archive = await downloadAppBuildToolchain(url, sha256, signal, fetch);
  await mkdir(parent, { recursive: true, mode: 0o700 });
  const unpacked = await mkdtemp(path.join(parent, 'unpacking-'));
  try {
    await unpackZip(archive, unpacked, unpackLimits);
    signal.throwIfAborted();
    await renameWithRetry(unpacked, directory);
  } catch (error) {
    // Another build may have prepared the same toolchain.
    if (!existsSync(directory)) throw error;
  } finally {
    await rm(unpacked, { recursive: true, force: true });
  }
  return directory;
}
