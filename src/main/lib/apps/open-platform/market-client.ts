import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import {
  type OpenPlatformApp,
  openPlatformAppSchema,
  openPlatformPaths,
} from '#shared/apps/open-platform.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { defaultPackageLimits } from '../constants.ts';
import {
  type NkappPackageTarget,
  parseNkappPackageTarget,
} from '../packages/archive/package-target.ts';
import { type OpenPlatformHttpClient, OpenPlatformHttpError } from './http-client.ts';

const downloadTimeoutMs = 15 * 60_000;

/** Returns the package target of this computer. Throws if there are no packages for it. */
export function toOpenPlatformTarget(platform: string, arch: string): NkappPackageTarget {
  const target = parseNkappPackageTarget({ platform, arch });
  if (!target) throw new OpenPlatformHttpError('package_unavailable');
  return target;
}

/** Reads applications of the open platform and downloads their packages. */
export class OpenPlatformMarketClient {
  readonly #http: OpenPlatformHttpClient;
  readonly #query: string;

  constructor(http: OpenPlatformHttpClient, { platform, arch }: NkappPackageTarget) {
    this.#http = http;
    this.#query = `?${new URLSearchParams({ platform, arch })}`;
  }

  async readDetail(appId: string, signal?: AbortSignal): Promise<OpenPlatformApp> {
    const path = openPlatformPaths.app(appId) + this.#query;
    const request = { method: 'GET', path, stage: 'app-detail', signal } as const;
    const detail = await this.#http.call(request, openPlatformAppSchema);
    if (detail.app.app_id === appId) return detail;
    throw new OpenPlatformHttpError('invalid_response');
  }

  /** Stores the package in a new file. Throws "package_changed" if it is not the one that the detail names. */
  async download(
    { app, launch }: OpenPlatformApp,
    file: string,
    signal?: AbortSignal,
  ): Promise<void> {
    if (launch.mode !== 'package') throw new OpenPlatformHttpError('package_unavailable');
    const request = {
      method: 'GET',
      path: openPlatformPaths.package(app.app_id) + this.#query,
      stage: 'package',
      timeoutMs: downloadTimeoutMs,
      signal,
    } as const;
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    try {
      await this.#http.send(request, async (response) => {
        if (!response.ok) {
          await response.body?.cancel();
          throw new OpenPlatformHttpError('package_unavailable', { status: response.status });
        }
        const maxBytes = defaultPackageLimits.maxArchiveBytes;
        await downloadToFile(response, file, { maxBytes, sha256: launch.package_sha256 });
      });
    } catch (cause) {
      await rm(file, { force: true });
      if (hasErrorCode(cause, 'DOWNLOAD_DIGEST_MISMATCH')) {
        throw new OpenPlatformHttpError('package_changed', { cause });
      }
      if (hasErrorCode(cause, 'BODY_TOO_LARGE')) {
        throw new OpenPlatformHttpError('response_too_large', { cause });
      }
      throw cause;
    }
  }
}
