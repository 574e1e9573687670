import { pathToFileURL } from 'node:url';
import path from 'node:path';
import { decodeText } from '#shared/decode-text.ts';
import type {
  ReferenceKitDetailView,
  ReferenceKitFileView,
  ReferenceKitInputSuggestion,
  ReferenceKitNames,
  ReferenceKitRecordView,
} from '#shared/reference-kits/records.ts';
import { cutText } from '#shared/cut-text.ts';
import { assetPath } from './asset-paths.ts';
import { isPublicWebAddress } from '#platform/sandbox-network/public-address.ts';
import { markdownEmbeddedAssets } from './downloads/markdown-assets.ts';
import { ReferenceKitDataError } from './errors.ts';
import {
  extensionOf,
  inspectLocalFile,
  personalKind,
  readLocalFileBytes,
  resourceKind,
} from './local-files.ts';
import {
  REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES,
  type ReferenceKitCover,
  type ReferenceKitDocument,
  type ReferenceKitFrontmatter,
} from './types.ts';

const previewLength = 300;

/** Turns an absolute path into an address that pages can load. */
export type ToDisplayUrl = (file: string) => string;

/** Returns the address by which pages load a local file. */
export const localFileDisplayUrl: ToDisplayUrl = (file) =>
  pathToFileURL(file).href.replace(/^file:/, 'local-file:');

export function namesOf(frontmatter: ReferenceKitFrontmatter): ReferenceKitNames {
  return {
    name: frontmatter.name,
    nameEn: frontmatter.name_en ?? null,
    nameCn: frontmatter.name_cn ?? null,
    nameDisplay: frontmatter.name_display ?? null,
  };
}

/** Returns the description of a kit for the list. `toUrl` takes paths in the kit's folder. */
export function toMineRecordView(
  { dirName, frontmatter, markdown }: ReferenceKitDocument,
  toUrl: ToDisplayUrl,
  resourceCount: number,
): ReferenceKitRecordView {
  const { ext } = frontmatter;
  const covers = (ext.covers ?? []).map((cover) => coverUrl(cover, toUrl)).filter(Boolean);
  const preview = cutText(markdown.trimStart(), previewLength).trimEnd();
  return {
    id: dirName,
    marketId: ext.market?.id ?? null,
    source: ext.source,
    ...namesOf(frontmatter),
    description: frontmatter.description,
    tags: ext.tags ?? [],
    categories: ext.categories ?? [],
    covers,
    ...(covers.length === 0 && preview && { markdownPreview: preview }),
    resourceCount,
    addedAt: frontmatter.created_at,
    lastUsedAt: ext.last_used_at,
  };
}

/** Returns an empty text for a cover that cannot be shown. */
function coverUrl(cover: ReferenceKitCover, toUrl: ToDisplayUrl): string {
  const file = assetPath(cover.thumbnail_path) ?? assetPath(cover.path);
  if (file) return toUrl(file);
  return cover.origin && isPublicWebAddress(cover.origin) ? cover.origin : '';
}

/** Returns the number of a kit's files that are on this computer. */
export function countLocalFiles({ frontmatter }: ReferenceKitDocument): number {
  return frontmatter.ext.resources.filter((item) => !('downloaded' in item) || item.downloaded)
    .length;
}

/** A kit that the market offers, with the files that belong to it. */
export interface ReferenceKitMarketDetail {
  id: string;
  name: string;
  nameEn: string | null;
  nameCn: string | null;
  description: string;
  covers: string[];
  version: string;
  createdAt: string;
  updatedAt: string;
  authorName?: string;
  markdown: string;
  resources: ReferenceKitMarketFile[];
  recommendedPrompt: string;
  inputSuggestions: ReferenceKitInputSuggestion[];
}

export interface ReferenceKitMarketFile {
  url: string;
  fileName: string;
  fileType: string | number;
  fileSize: string | number | null;
  duration: string | number | null;
  coverUrl: string | null;
}

export function toMarketDetailView(detail: ReferenceKitMarketDetail): ReferenceKitDetailView {
  return {
    id: detail.id,
    source: 'market',
    marketId: detail.id,
    name: detail.name,
    nameEn: detail.nameEn,
    nameCn: detail.nameCn,
    nameDisplay: null,
    description: detail.description,
    author: detail.authorName?.trim() || null,
    createdAt: detail.createdAt,
    coverUrl: safeUrl(detail.covers[0]),
    files: detail.resources.map(toMarketFile),
    recommendedPrompt: detail.recommendedPrompt.trim() ? detail.recommendedPrompt : null,
    inputSuggestions: detail.inputSuggestions.map((suggestion) => ({ ...suggestion })),
    markdown: detail.markdown,
    assetUrls: {},
    revision: null,
  };
}

function toMarketFile(file: ReferenceKitMarketFile): ReferenceKitFileView {
  return {
    name: file.fileName,
    kind: resourceKind(file),
    size: toSize(file.fileSize),
    duration: toDuration(file.duration),
    url: safeUrl(file.url),
    coverUrl: safeUrl(file.coverUrl),
  };
}

function safeUrl(url: string | null | undefined): string | null {
  return url && isPublicWebAddress(url) ? url : null;
}

/** A file that a kit's document names. */
export interface LocalFileEntry {
  /** The path in the kit's folder, unless the file was not downloaded. */
  relative: string | null;
  /** The path of its picture. */
  cover: string | null;
  /** The address at the market. */
  origin?: string;
  view: ReferenceKitFileView;
}

export function localFiles({ frontmatter }: ReferenceKitDocument): LocalFileEntry[] {
  const { resources, covers = [] } = frontmatter.ext;
  return resources.map((item) => {
    const view = { name: item.file_name, size: toSize(item.file_size), url: null, coverUrl: null };
    if ('downloaded' in item) {
      const kind = resourceKind({ fileType: item.file_type, fileName: item.file_name });
      return {
        relative: item.downloaded ? item.path : null,
        cover: item.downloaded ? item.cover_path : null,
        origin: item.origin,
        view: { ...view, kind, duration: toDuration(item.duration) },
      };
    }
    return {
      relative: item.path,
      cover: covers.find((cover) => cover.path === item.path)?.thumbnail_path ?? null,
      view: { ...view, kind: personalKind(item.path), duration: null },
    };
  });
}

/** Adds the sizes and addresses of the files that are in the kit's folder. */
export async function projectFiles(
  entries: LocalFileEntry[],
  kitDirectory: string,
  toDisplayUrl: ToDisplayUrl,
): Promise<ReferenceKitFileView[]> {
  const find = (file: string | null) =>
    file === null ? undefined : inspectLocalFile(kitDirectory, file).catch(() => undefined);
  return Promise.all(
    entries.map(async ({ relative, cover, origin, view }) => {
      const file = await find(relative);
      const isVisual = view.kind === 'image' || view.kind === 'video';
      const picture = file && isVisual ? await find(cover) : undefined;
      const isShown = isVisual || extensionOf(view.name) === 'pdf';
      return {
        ...view,
        size: view.size ?? (file ? String(file.size) : null),
        ...(file && relative && { linkHrefs: origin ? [origin, relative] : [relative] }),
        url: file && isShown ? toDisplayUrl(file.absolute) : null,
        coverUrl: picture ? toDisplayUrl(picture.absolute) : null,
        ...(view.kind === 'text' && { textContent: null }),
      };
    }),
  );
}

/** Adds the text of the files in order, as far as the answer's limit allows. Throws "readFailed" if it is exceeded already. */
export async function addTextPreviews(
  detail: ReferenceKitDetailView,
  entries: LocalFileEntry[],
  kitDirectory: string,
): Promise<ReferenceKitDetailView> {
  const limit = REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES;
  let size = jsonBytes({ ok: true, data: detail });
  if (size > limit) throw new ReferenceKitDataError('readFailed');
  const files: ReferenceKitFileView[] = [];
  for (const [index, file] of detail.files.entries()) {
    const relative = file.kind === 'text' ? entries[index]?.relative : undefined;
    const text = relative ? await readLocalText(kitDirectory, relative, limit - size) : undefined;
    const cost = text === undefined ? 0 : jsonBytes(text) - jsonBytes(null);
    const fits = text !== undefined && size + cost <= limit;
    if (fits) size += cost;
    files.push(fits ? { ...file, textContent: text } : file);
  }
  return { ...detail, files };
}

/** Returns undefined for a file that is missing, too long or no text. */
async function readLocalText(
  kitDirectory: string,
  relative: string,
  maxBytes: number,
): Promise<string | undefined> {
  try {
    return await decodeText(await readLocalFileBytes(kitDirectory, relative, maxBytes));
  } catch {
    return undefined;
  }
}

function jsonBytes(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value));
}

/** Returns the full description of a kit in its folder. */
export async function readLocalDetail(
  doc: ReferenceKitDocument,
  kitDirectory: string,
  toDisplayUrl: ToDisplayUrl,
): Promise<ReferenceKitDetailView> {
  const { frontmatter, markdown, dirName } = doc;
  const { ext } = frontmatter;
  const inKit: ToDisplayUrl = (file) => toDisplayUrl(path.join(kitDirectory, file));
  const entries = localFiles(doc);
  const [cover] = ext.covers ?? [];
  const prompt = frontmatter.recommended_prompt;
  const detail: ReferenceKitDetailView = {
    id: dirName,
    source: ext.source,
    marketId: ext.market?.id ?? null,
    ...namesOf(frontmatter),
    description: frontmatter.description,
    author: null,
    createdAt: frontmatter.created_at,
    coverUrl: (cover && coverUrl(cover, inKit)) || null,
    files: await projectFiles(entries, kitDirectory, toDisplayUrl),
    recommendedPrompt: prompt?.trim() ? prompt : null,
    inputSuggestions: ext.input_suggestions ?? [],
    markdown,
    assetUrls: await findAssetUrls(markdown, kitDirectory, toDisplayUrl),
    revision: frontmatter.revision,
  };
  return addTextPreviews(detail, entries, kitDirectory);
}

/** Returns the addresses of the kit's files that the text embeds. */
async function findAssetUrls(
  markdown: string,
  kitDirectory: string,
  toDisplayUrl: ToDisplayUrl,
): Promise<Record<string, string>> {
  const references = new Set(markdownEmbeddedAssets(markdown).map(({ url }) => url));
  const urls: Record<string, string> = {};
  for (const reference of references) {
    const file = resolveLocalReference(reference);
    const found = file && (await inspectLocalFile(kitDirectory, file).catch(() => undefined));
    if (found) urls[reference] = toDisplayUrl(found.absolute);
  }
  return urls;
}

/** Returns the asset's path behind a link target such as "./assets/a%20b.png#page". */
function resolveLocalReference(reference: string): string | undefined {
  const target = reference.replace(/[?#].*$/s, '').replace(/^\.\//, '');
  try {
    return assetPath(target) && assetPath(decodeURIComponent(target));
  } catch {
    return assetPath(target);
  }
}

function toSize(size: string | number | null): string | null {
  return size === null || size === '' ? null : String(size);
}

function toDuration(duration: string | number | null): number | null {
  const seconds = duration === null || duration === '' ? Number.NaN : Number(duration);
  return Number.isFinite(seconds) ? seconds : null;
}
