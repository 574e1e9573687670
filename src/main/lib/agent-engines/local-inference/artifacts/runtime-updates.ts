import { randomUUID } from 'node:crypto';
import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import { canonicalJson } from '#shared/json.ts';
import { parseJsonDocument, parseWith, validateArtifactManifest } from './model-manifest.ts';
import { expectedExecutable } from './ready-receipt.ts';
import { type ArtifactManifest, runtimeArtifactSchema } from './types.ts';
import { lstatIfPresent } from './verification.ts';

const checkTimeoutMs = 15_000;
const maxManifestBytes = 1024 * 1024;

const runtimeReleaseSchema = z.strictObject({
  baselineRuntimeId: z.string(),
  platform: z.literal('win32'),
  architecture: z.enum(['x64', 'arm64']),
  runtime: runtimeArtifactSchema,
});

export type RuntimeRelease = z.output<typeof runtimeReleaseSchema>;

/** Requests the release document. Throws if it does not come directly, in time and in one piece. */
export async function fetchRuntimeUpdateManifest(
  updateSource: string,
  fetch: NetworkFetch,
  timeoutMs = checkTimeoutMs,
): Promise<RuntimeRelease> {
  if (!isUpdateSourceUrl(updateSource)) throw updateFailed('Invalid runtime update source');
  const url = new URL(updateSource);
  url.searchParams.set('llamaUpdate', randomUUID());
  const request = new AbortController();
  try {
    const body = await withDeadline(timeoutMs, async () => {
      const response = await fetch(url, {
        redirect: 'error',
        cache: 'no-store',
        credentials: 'omit',
        headers: { 'cache-control': 'no-cache' },
        signal: request.signal,
      });
      if (!response.ok || !response.body) throw updateFailed('Runtime version check unavailable');
      return readBoundedBody(response, maxManifestBytes);
    });
    const document = parseJsonDocument(body);
    return parseWith(runtimeReleaseSchema, document, 'The runtime release is invalid');
  } catch (error) {
    if (error instanceof DeadlineError) throw updateFailed('Runtime version check timed out');
    if (hasErrorCode(error, 'BODY_TOO_LARGE')) {
      throw updateFailed('Runtime manifest exceeds its limit');
    }
    throw error;
  } finally {
    // Also ends a body that was not read to its end.
    request.abort();
  }
}

/** Throws unless the release can take the place of the baseline's runtime. */
export function assertRuntimeReleaseCompatible(
  { baselineRuntimeId, platform, architecture, runtime }: RuntimeRelease,
  baseline: ArtifactManifest,
): void {
  const isForBaseline =
    baselineRuntimeId === baseline.runtime.id &&
    platform === baseline.platform &&
    architecture === baseline.architecture &&
    runtime.executableRelativePath === baseline.runtime.executableRelativePath;
  if (!isForBaseline) throw updateFailed('Incompatible runtime release');
  const archives = [runtime, ...(runtime.additionalArchives ?? [])];
  const areAddressedByContent = archives.every(
    ({ sourceUrl, sha256 }) =>
      isUpdateSourceUrl(sourceUrl) && new URL(sourceUrl).pathname.includes(`/${sha256}/`),
  );
  if (!areAddressedByContent) throw updateFailed('Runtime archive is not content addressed');
  const programs = [
    { relativePath: runtime.executableRelativePath, executableFormat: runtime.executableFormat },
    ...runtime.requiredFiles.filter((file) => /\.(?:exe|dll)$/i.test(file.relativePath)),
  ];
  if (programs.some(({ executableFormat }) => executableFormat?.machine !== architecture)) {
    throw updateFailed('Runtime PE architecture is missing or incompatible');
  }
  // Without the digest of its program, the runtime could never be installed.
  expectedExecutable(validateArtifactManifest({ ...baseline, runtime }));
}

/** Returns the update check for the baseline's runtime, with the release that was accepted last. */
export async function loadRuntimeUpdateState(configuration: {
  baseline: ArtifactManifest;
  dataDirectory: string;
}): Promise<RuntimeUpdates> {
  const { baseline, dataDirectory } = configuration;
  const { platform, architecture, runtime } = baseline;
  const digest = sha256Hex([platform, architecture, runtime.id].join(':'));
  const cachePath = path.join(dataDirectory, 'runtime-updates', `${digest}.json`);
  // A release that does not fit or cannot be read is not used, and the next check replaces it.
  const release = await readRelease(cachePath, baseline).catch(() => undefined);
  return new RuntimeUpdates(baseline, cachePath, release);
}

export class RuntimeUpdates {
  readonly #baseline: ArtifactManifest;
  readonly #cachePath: string;
  #release: RuntimeRelease | undefined;
  #found: RuntimeRelease | undefined;

  constructor(baseline: ArtifactManifest, cachePath: string, release: RuntimeRelease | undefined) {
    this.#baseline = baseline;
    this.#cachePath = cachePath;
    this.#release = release;
  }

  /** The runtime of the accepted release, if there is one. */
  get runtimeArtifact(): RuntimeRelease['runtime'] | undefined {
    return this.#release?.runtime;
  }

  /** Asks for the current release. Returns its runtime if it is new and fits. */
  async check(
    updateSource: string,
    fetch: NetworkFetch,
  ): Promise<RuntimeRelease['runtime'] | undefined> {
    const release = await fetchRuntimeUpdateManifest(updateSource, fetch);
    assertRuntimeReleaseCompatible(release, this.#baseline);
    const isKnown = this.#release && canonicalJson(release) === canonicalJson(this.#release);
    this.#found = isKnown ? undefined : release;
    return this.#found?.runtime;
  }

  /** Accepts the release that the last check has found. Until then, later starts use the earlier one. */
  async accept(): Promise<void> {
    const release = this.#found;
    if (!release) return;
    await mkdir(path.dirname(this.#cachePath), { recursive: true });
    await writeFileAtomic(this.#cachePath, JSON.stringify(release));
    this.#release = release;
    this.#found = undefined;
  }
}

async function readRelease(file: string, baseline: ArtifactManifest): Promise<RuntimeRelease> {
  const found = await lstatIfPresent(file);
  if (!found?.isFile() || found.size > BigInt(maxManifestBytes)) {
    throw updateFailed('Invalid runtime cache');
  }
  const document = parseJsonDocument(await readFile(file));
  const release = parseWith(runtimeReleaseSchema, document, 'Invalid runtime cache');
  assertRuntimeReleaseCompatible(release, baseline);
  return release;
}

function isUpdateSourceUrl(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, username, password } = new URL(address);
  return protocol === 'https:' && !username && !password;
}

function updateFailed(message: string): CodedError {
  return new CodedError('LOCAL_RUNTIME_UPDATE_FAILED', { message });
}
