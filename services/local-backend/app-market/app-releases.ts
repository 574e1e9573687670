import path from 'node:path';
import * as z from 'zod';
import { listToolPageServers } from '#shared/apps/access.ts';
import type { InstalledRelease } from '#shared/apps/market.ts';
import { compareRuntimeVersions, isAppVersion } from '#shared/apps/versions.ts';
import { parseJson } from '#shared/json.ts';
import { StateFile } from '../core/state-file.ts';
import { digestOf, readText } from '../extension-market/package-files.ts';
import {
  findShippedPackages,
  type MarketPackage,
  PackageStore,
} from '../extension-market/package-store.ts';
import { addComment, type AppSigningKeys, isUnsigned } from './signing-keys.ts';

const version = z.string().refine(isAppVersion);
const localizedText = z.object({ en: z.string(), zh: z.string() });

const manifestSchema = z.looseObject({
  manifestVersion: z.number(),
  id: z.string().min(1),
  version,
  name: z.string(),
  displayName: localizedText.partial().optional(),
  description: z.string().default(''),
  author: z.string().default(''),
  icon: z.string().optional(),
  runtime: z.looseObject({ minVersion: version, toolCatalog: z.string().optional() }),
  presentation: z.looseObject({ hidden: z.boolean().optional() }).optional(),
});

/** What the market says about an application, from the file `listing.json` of its package. */
const listingSchema = z.object({
  categoryIds: z.array(z.string()).default([]),
  summary: localizedText.optional(),
  description: localizedText.optional(),
  releaseNotes: localizedText.optional(),
});

export interface AppRelease {
  manifest: z.infer<typeof manifestSchema>;
  rawManifest: Record<string, unknown>;
  toolPageServers: string[];
  listing: z.infer<typeof listingSchema>;
  icon?: Uint8Array;
  archive: Uint8Array;
  archiveSha256: string;
}

interface Contents extends Omit<AppRelease, 'archive' | 'archiveSha256'> {
  zip: Buffer;
  zipSha256: string;
}

const signedSchema = z.object({
  appId: z.string(),
  version: z.string(),
  /** Of the archive as it was packed. */
  zipSha256: z.string(),
  /** Empty if the package came with a signature of its own. */
  comment: z.string(),
  archiveSha256: z.string(),
});

type SignedRelease = z.infer<typeof signedSchema>;

/**
 * Turns application packages into signed releases. Each signature is kept, because a second one would make another
 * archive of the same release, which installed copies would not recognise as theirs.
 */
export class AppReleases {
  readonly #packages: PackageStore;
  readonly #keys: AppSigningKeys;
  readonly #signed: StateFile<SignedRelease[]>;
  readonly #contents = new WeakMap<MarketPackage, { contents?: Contents }>();

  constructor({ folder, keys }: { folder: string; keys: AppSigningKeys }) {
    this.#keys = keys;
    // Both folders hold their packages in "apps".
    this.#packages = new PackageStore([folder, path.dirname(findShippedPackages('apps'))]);
    this.#signed = new StateFile({
      file: path.join(folder, 'app-releases.json'),
      schema: z.array(signedSchema),
      initial: () => [],
    });
  }

  /** Returns the newest release of each application. */
  list(): AppRelease[] {
    const newest = new Map<string, Contents>();
    for (const found of this.#packages.list('apps')) {
      const contents = this.#read(found);
      if (!contents) continue;
      const { id, version: offered } = contents.manifest;
      const known = newest.get(id);
      if (!known || compareRuntimeVersions(offered, known.manifest.version) > 0) {
        newest.set(id, contents);
      }
    }
    return Array.from(newest.values(), (contents) => this.#release(contents));
  }

  find(appId: string): AppRelease | undefined {
    return this.list().find(({ manifest }) => manifest.id === appId);
  }

  /** Returns whether the archive was once released as this version of the application. */
  hasReleased(appId: string, installed: InstalledRelease): boolean {
    return this.#signed
      .read()
      .some(
        (signed) =>
          signed.appId === appId &&
          signed.version === installed.version &&
          signed.archiveSha256 === installed.archiveSha256,
      );
  }

  #read(found: MarketPackage): Contents | undefined {
    let known = this.#contents.get(found);
    if (!known) {
      known = { contents: readContents(found) };
      this.#contents.set(found, known);
      if (!known.contents) {
        console.error(`Local services: the application ${found.id} has no valid manifest.json.`);
      }
    }
    return known.contents;
  }

  #release({ zip, zipSha256, ...contents }: Contents): AppRelease {
    const known = this.#signed
      .read()
      .find((one) => one.zipSha256 === zipSha256 && this.#isInForce(one.comment));
    if (known) {
      const archive = known.comment ? addComment(zip, known.comment) : zip;
      return { ...contents, archive, archiveSha256: known.archiveSha256 };
    }
    const archive = isUnsigned(zip) ? this.#keys.signArchive(zip) : zip;
    const archiveSha256 = digestOf(archive);
    const { id: appId, version: released } = contents.manifest;
    const comment = archive.subarray(zip.length).toString();
    const signed = { appId, version: released, zipSha256, comment, archiveSha256 };
    this.#signed.update((all) => [...all, signed]);
    return { ...contents, archive, archiveSha256 };
  }

  #isInForce(comment: string): boolean {
    return comment === '' || this.#keys.isInForce(comment);
  }
}

function readContents({ files, zip, sha256 }: MarketPackage): Contents | undefined {
  const rawManifest = parseJson(readText(files, 'manifest.json') ?? '');
  const manifest = manifestSchema.safeParse(rawManifest).data;
  if (!manifest) return undefined;
  const listing = listingSchema.safeParse(parseJson(readText(files, 'listing.json') ?? ''));
  return {
    manifest,
    rawManifest: rawManifest as Record<string, unknown>,
    toolPageServers: listToolPageServers(
      parseJson(readText(files, manifest.runtime.toolCatalog ?? '') ?? ''),
    ),
    listing: listing.success ? listing.data : { categoryIds: [] },
    icon: files.get(manifest.icon ?? ''),
    zip: Buffer.from(zip),
    zipSha256: sha256,
  };
}
