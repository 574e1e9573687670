import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { syncDirectory } from '#main/lib/system/atomic-file.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { referenceKitNameSchema, type ReferenceKitList } from '#shared/reference-kits/records.ts';
import { writeReferenceKitDocument } from '../document.ts';
import { markdownEmbeddedAssets } from '../downloads/markdown-assets.ts';
import { marketDocumentResources } from '../downloads/market-resources.ts';
import { maxDocumentBytes } from '../editing/edit-document.ts';
import { nameKey, toKitName } from '../editing/kit-names.ts';
import { ReferenceKitDataError } from '../errors.ts';
import { inspectFiles } from '../local-files.ts';
import {
  REFERENCE_KIT_DOCUMENT_FILENAME,
  type ReferenceKitDownloadJob,
  type ReferenceKitEntry,
  type ReferenceKitFrontmatter,
  type ReferenceKitRepository,
} from '../types.ts';
import type { ReferenceKitMarketDetail } from '../views.ts';
import type { ReferenceKitMarket } from './market-client.ts';

type MarketRepository = Pick<
  ReferenceKitRepository,
  'adding' | 'assertActive' | 'download' | 'list' | 'scan' | 'withEditStaging' | 'withPublication'
>;

/** Adds a kit of the market to the user's own, unless they have it, and returns these. */
export async function addFromMarket(
  getRepository: () => MarketRepository,
  market: Pick<ReferenceKitMarket, 'getDetail'>,
  marketId: string,
): Promise<ReferenceKitList> {
  const repository = getRepository();
  const kits = await repository.list().catch((error: unknown) => {
    if (!(error instanceof ReferenceKitDataError) || error.code !== 'readFailed') throw error;
    const failure = new ReferenceKitDataError('saveFailed', { cause: error });
    failure.isLogged = error.isLogged;
    throw failure;
  });
  if (kits.items.some((item) => item.marketId === marketId)) return kits;
  return addMarketKit(repository, await market.getDetail(marketId));
}

/** Downloads a kit. It appears among the others with all its files or not at all. */
export async function addMarketKit(
  repository: MarketRepository,
  detail: ReferenceKitMarketDetail,
): Promise<ReferenceKitList> {
  const { adding, assertActive } = repository;
  if (adding.has(detail.id)) return repository.list();
  adding.set(detail.id, { done: 0, total: 0 });
  try {
    // The download can take minutes, in which the other kits can be used and changed.
    await repository.withEditStaging(async (staging) => {
      const files = await downloadFiles(repository, detail, path.join(staging, 'kit'));
      await repository.withPublication(async (root) => {
        const { entries } = await repository.scan();
        const base = toKitName(detail.nameEn ?? detail.name);
        const name = resolveReferenceKitName({ base, marketId: detail.id, existing: entries });
        if (name.kind === 'sameSource') return;
        const directory = path.join(staging, 'kit');
        const file = path.join(directory, REFERENCE_KIT_DOCUMENT_FILENAME);
        const document = buildDocument(detail, name.name, files);
        if (Buffer.byteLength(document) > maxDocumentBytes) {
          throw new ReferenceKitDataError('invalidResponse');
        }
        await writeFile(file, document, { flag: 'wx', mode: 0o600, flush: true });
        await inspectFiles(directory);
        assertActive();
        await renameWithRetry(directory, path.join(root, name.name));
        await syncDirectory(root);
      });
    });
  } finally {
    adding.delete(detail.id);
  }
  return repository.list();
}

/**
 * Returns the name for the folder of a market kit. A kit from the same source keeps its name. Throws "invalidResponse" for an
 * invalid name, and for one that another kit has.
 */
export function resolveReferenceKitName({
  base,
  marketId,
  existing,
}: {
  base: string;
  marketId: string | null;
  existing: readonly ReferenceKitEntry[];
}): { kind: 'free' | 'sameSource'; name: string } {
  if (!referenceKitNameSchema.safeParse(base).success) {
    throw new ReferenceKitDataError('invalidResponse');
  }
  const same = marketId === null ? undefined : existing.find((each) => each.marketId === marketId);
  if (same) return { kind: 'sameSource', name: same.name };
  if (existing.some(({ name }) => nameKey(name) === nameKey(base))) {
    throw new ReferenceKitDataError('invalidResponse');
  }
  return { kind: 'free', name: base };
}

/** Downloads all that the kit shows, and returns the path in the kit of each address. */
async function downloadFiles(
  { download, adding, assertActive }: MarketRepository,
  detail: ReferenceKitMarketDetail,
  directory: string,
): Promise<ReadonlyMap<string, string>> {
  const embedded = markdownEmbeddedAssets(detail.markdown).map(({ url }) => url);
  const wanted = new Map<string, { name: string; expectedBytes: number | null }>();
  const want = (url: string | null, name: string, size: unknown = null): void => {
    if (!url || wanted.has(url)) return;
    const bytes = Number(size);
    const isSize = size !== null && size !== '' && Number.isSafeInteger(bytes) && bytes >= 0;
    wanted.set(url, { name, expectedBytes: isSize ? bytes : null });
  };
  for (const { url, fileName, fileSize, coverUrl } of detail.resources) {
    want(url, toKitName(path.parse(fileName).name), fileSize);
    want(coverUrl, 'cover');
  }
  for (const url of detail.covers) want(url, 'cover');
  for (const url of embedded.filter((each) => /^https?:/i.test(each))) want(url, 'picture');

  const jobs = Array.from(wanted, ([url, { name, expectedBytes }], index) => {
    // The number keeps files of the same name apart.
    const target = path.join(directory, 'assets', `${index + 1}-${name}`);
    return { url, target, expectedBytes } satisfies ReferenceKitDownloadJob;
  });
  const downloads = await download(jobs, {
    check: assertActive,
    onProgress: (progress) => adding.set(detail.id, progress),
  });
  return new Map(
    downloads.map(({ job, file }) => [job.url, `assets/${path.basename(file)}`] as const),
  );
}

function buildDocument(
  detail: ReferenceKitMarketDetail,
  name: string,
  files: ReadonlyMap<string, string>,
): string {
  const now = new Date().toISOString();
  const { nameEn, nameCn, recommendedPrompt: prompt, inputSuggestions: inputs } = detail;
  const frontmatter: ReferenceKitFrontmatter = {
    schema: 'reference-kit/v1',
    name,
    ...(!nameEn && !nameCn && { name_display: detail.name }),
    ...(nameEn && { name_en: nameEn }),
    ...(nameCn && { name_cn: nameCn }),
    version: detail.version,
    description: detail.description,
    created_at: now,
    updated_at: now,
    revision: 1,
    ...(prompt.trim() && { recommended_prompt: prompt }),
    ext: {
      source: 'market',
      resources: marketDocumentResources({
        detail,
        resources: detail.resources.map(({ url, coverUrl }) => ({
          origin: url,
          path: files.get(url) ?? null,
          downloaded: files.has(url),
          coverPath: (coverUrl && files.get(coverUrl)) || null,
        })),
      }),
      last_used_at: null,
      covers: detail.covers.map((origin) => ({ path: files.get(origin) ?? null, origin })),
      ...(inputs.length > 0 && { input_suggestions: inputs }),
      market: { id: detail.id },
    },
  };
  return writeReferenceKitDocument(frontmatter, useLocalFiles(detail.markdown, files));
}

/** Makes the text embed the files in the kit. */
function useLocalFiles(markdown: string, files: ReadonlyMap<string, string>): string {
  let result = '';
  let position = 0;
  for (const { start, end, url, prefix = '', suffix = '' } of markdownEmbeddedAssets(markdown)) {
    const file = files.get(url);
    if (file === undefined) continue;
    result += markdown.slice(position, start) + prefix + file + suffix;
    position = end;
  }
  return result + markdown.slice(position);
}
