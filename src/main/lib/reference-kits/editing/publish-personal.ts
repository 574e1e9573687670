import { readdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { currentLanguage } from '#main/lib/desktop/current-language.ts';
import { syncDirectory } from '#main/lib/system/atomic-file.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import {
  referenceKitDisplayName,
  type ReferenceKitInputSuggestion,
} from '#shared/reference-kits/records.ts';
import { buildPersonalReferenceKitDocument } from '../document.ts';
import { inspectFiles } from '../local-files.ts';
import {
  REFERENCE_KIT_DOCUMENT_FILENAME,
  type ReferenceKitPersonalResource,
  type ReferenceKitRepository,
} from '../types.ts';
import { type AuthorizedAsset, chooseAssetPath, copyAuthorizedAsset } from './asset-sources.ts';
import { createCoverThumbnails } from './cover-thumbnails.ts';
import { assertReadableLength } from './edit-document.ts';
import { ReferenceKitCreateError } from './errors.ts';
import { freeName, nameKey, toKitName } from './kit-names.ts';
import { rewritePersonalMarkdownAssets } from './markdown-assets.ts';

export interface NewKit {
  name_display: string;
  description: string;
  version: string;
  markdown: string;
  recommended_prompt?: string;
  input_suggestions?: ReferenceKitInputSuggestion[];
}

interface PublicationOptions {
  assets: readonly AuthorizedAsset[];
  /** Members of `assets`. */
  covers: readonly AuthorizedAsset[];
  sourceSessionId?: string;
  /** Throws once the kit is no longer wanted. */
  assertActive: () => void;
  now?: () => Date;
}

export interface PublishedKit {
  name: string;
  name_display: string;
  version: string;
  assets: ReferenceKitPersonalResource[];
}

/** Creates a kit from copies of the files. It appears whole or not at all. */
export async function publishPersonal(
  repository: Pick<ReferenceKitRepository, 'list' | 'withPublication'>,
  input: NewKit,
  { assets, covers, sourceSessionId, assertActive, now = () => new Date() }: PublicationOptions,
): Promise<PublishedKit> {
  return repository.withPublication(async (root, allocate) => {
    const { items } = await repository.list();
    const shownNames = items.map((item) =>
      nameKey(referenceKitDisplayName(item, currentLanguage.get())),
    );
    if (shownNames.includes(nameKey(input.name_display))) {
      const message = `There is a kit named ${JSON.stringify(input.name_display)} already. Edit that one, or choose another name.`;
      throw new ReferenceKitCreateError('invalid_input', message);
    }
    const staging = await allocate();
    const taken = new Set((await readdir(root)).map(nameKey));
    const name = freeName(toKitName(input.name_display), (each) => taken.has(nameKey(each)));

    const resources: ReferenceKitPersonalResource[] = [];
    const paths = new Map<AuthorizedAsset, string>();
    for (const asset of assets) {
      const fileName = path.basename(asset.requested);
      const target = chooseAssetPath(fileName, paths.values());
      await copyAuthorizedAsset(asset, path.join(staging, target), assertActive);
      paths.set(asset, target);
      resources.push({ path: target, file_name: fileName, file_size: asset.size });
    }
    const coverPaths = covers.map((cover) => paths.get(cover)!);
    const thumbnails = await createCoverThumbnails(coverPaths, staging, {}, assertActive);
    const document = buildPersonalReferenceKitDocument(
      { ...input, markdown: rewritePersonalMarkdownAssets(input.markdown, mapPaths(paths)) },
      {
        name,
        publishedAt: now().toISOString(),
        resources,
        covers: coverPaths.map((cover) => {
          const thumbnail = thumbnails.get(cover);
          return { path: cover, ...(thumbnail !== undefined && { thumbnail_path: thumbnail }) };
        }),
        sourceSessionId,
      },
    );
    assertReadableLength(document);
    const file = path.join(staging, REFERENCE_KIT_DOCUMENT_FILENAME);
    await writeFile(file, document, { flag: 'wx', mode: 0o600, flush: true });
    await inspectFiles(staging);
    assertActive();
    await renameWithRetry(staging, path.join(root, name));
    await syncDirectory(root);
    return { name, name_display: input.name_display, version: input.version, assets: resources };
  }, assertActive);
}

/**
 * Maps what the text may call a file to its path in the kit: the path that the agent has given, and the file's name in the
 * folder "assets".
 */
function mapPaths(paths: ReadonlyMap<AuthorizedAsset, string>): Map<string, string> {
  const mapping = new Map<string, string>();
  for (const [{ requested }, target] of paths) {
    const names = [requested, path.basename(requested), `assets/${path.basename(requested)}`];
    for (const name of [...names, target]) if (!mapping.has(name)) mapping.set(name, target);
  }
  return mapping;
}
