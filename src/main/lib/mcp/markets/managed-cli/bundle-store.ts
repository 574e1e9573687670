import { chmod, mkdir, mkdtemp, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { ResourceDownloadFailure } from '#main/lib/observability/resource-download-failure.ts';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import { removeAbandoned } from '#main/lib/system/temporary-directory.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { shouldExcludeArchivePath } from './archive-filter.ts';
import { type CliBundleManifest, locateBundleRoot, readBundleManifest } from './bundle-root.ts';

const digest = z
  .string()
  .transform((text) => text.replace(/^sha256:/, '').toLowerCase())
  .pipe(z.string().regex(/^[\da-f]{64}$/));

const artifactSchema = z.object({ url: z.url({ protocol: /^https$/ }), sha256: digest });

/** The fields of a tool's configuration that say what to download. */
const bundleFieldsSchema = z.object({
  /** Identifies the bundle. It is the digest of `artifact`. */
  contentHash: digest.optional().catch(undefined),
  artifact: z.string().optional().catch(undefined),
  /** The archives by platform, for tools that need more than one. */
  artifacts: z.record(z.string(), artifactSchema).optional().catch(undefined),
});

export interface CliBundle {
  /** The directory that holds the manifest. */
  root: string;
  manifest: CliBundleManifest;
}

interface Deps {
  directory: () => string;
  platformKey: string;
  fetch: NetworkFetch;
  trackFailure: (failure: ResourceDownloadFailure) => void;
}

const stagingPrefix = '.install-';
const downloadTimeoutMs = 10 * 60_000;
const maxArchiveBytes = 512 * 1024 ** 2;
const unpackLimits = {
  maxEntries: 50_000,
  maxBytes: 2 * 1024 ** 3,
  excludes: shouldExcludeArchivePath,
};

/** Returns the digest under which the bundle of a configuration is stored. */
export function getBundleHash(config: object, platformKey: string): string | undefined {
  return selectArtifact(config, platformKey)?.sha256;
}

/** Keeps the unpacked bundles of command-line tools by their digest. All identities share them. */
export class CliBundleStore {
  readonly #deps: Deps;
  readonly #installs = new SingleFlight<string, CliBundle>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the bundle, after downloading it if necessary, or undefined if there is none for this platform. */
  async install(config: object, name: string): Promise<CliBundle | undefined> {
    const artifact = selectArtifact(config, this.#deps.platformKey);
    if (!artifact) return undefined;
    return this.#installs.run(
      artifact.sha256,
      async () => (await this.#read(artifact.sha256)) ?? this.#download(artifact, name),
    );
  }

  async remove(contentHash: string): Promise<void> {
    await rm(this.#pathOf(digest.parse(contentHash)), { recursive: true, force: true });
  }

  async #read(hash: string): Promise<CliBundle | undefined> {
    try {
      const root = await locateBundleRoot(this.#pathOf(hash));
      return root ? { root, manifest: await readBundleManifest(root) } : undefined;
    } catch {
      // A missing or damaged bundle is downloaded again.
      return undefined;
    }
  }

  async #download(
    { url, sha256 }: z.infer<typeof artifactSchema>,
    name: string,
  ): Promise<CliBundle> {
    const { directory, fetch, trackFailure, platformKey } = this.#deps;
    await mkdir(directory(), { recursive: true, mode: 0o700 });
    await removeAbandoned(directory(), stagingPrefix);
    const staging = await mkdtemp(path.join(directory(), stagingPrefix));
    try {
      const archive = path.join(staging, 'bundle.zip');
      try {
        const response = await fetch(url, { signal: AbortSignal.timeout(downloadTimeoutMs) });
        if (!response.ok) {
          await response.body?.cancel();
          throw Object.assign(new Error(`HTTP ${response.status}`), { status: response.status });
        }
        await downloadToFile(response, archive, { maxBytes: maxArchiveBytes, sha256 });
      } catch (error) {
        const [platform, arch] = platformKey.split('-');
        const resource = { scene: 'cli-connector', resource: name, resourceUrl: url };
        trackFailure({ ...resource, error, platform, arch });
        throw error;
      }
      const content = path.join(staging, 'content');
      await mkdir(content);
      await unpackZip(archive, content, unpackLimits);
      const root = await locateBundleRoot(content);
      if (!root) throw new Error('The command-line tool has no manifest');
      const manifest = await readBundleManifest(root);
      const program = resolveBundleProgram({ root, manifest });
      if (program) await chmod(program, 0o755);
      const target = this.#pathOf(sha256);
      await rm(target, { recursive: true, force: true });
      await renameWithRetry(content, target);
      return { root: path.join(target, path.relative(content, root)), manifest };
    } finally {
      await rm(staging, { recursive: true, force: true });
    }
  }

  #pathOf(hash: string): string {
    return path.join(this.#deps.directory(), hash);
  }
}

/** Returns the path of the bundle's program, if the manifest names one. Throws if it lies outside the bundle. */
export function resolveBundleProgram({ root, manifest }: CliBundle): string | undefined {
  const { executable } = manifest.runtime;
  return executable ? resolveInBundle(root, executable) : undefined;
}

/** Returns the absolute path of a file that the manifest names. Throws if it lies outside the bundle. */
export function resolveInBundle(root: string, name: string): string {
  const file = path.resolve(root, name);
  if (!isPathInside(root, file)) throw new Error(`${name} lies outside its bundle`);
  return file;
}

function selectArtifact(
  config: object,
  platformKey: string,
): z.infer<typeof artifactSchema> | undefined {
  const { contentHash, artifact, artifacts } = bundleFieldsSchema.parse(config);
  if (artifacts) return Object.hasOwn(artifacts, platformKey) ? artifacts[platformKey] : undefined;
  return artifactSchema.safeParse({ url: artifact, sha256: contentHash }).data;
}
