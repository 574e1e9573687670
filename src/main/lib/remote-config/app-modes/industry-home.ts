import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import {
  type CaseAsset,
  type DownloadedAsset,
  type IndustryCaseMaterials,
  type IndustryHome,
  type IndustryHomeItem,
  type IndustryHomeItemRecord,
  industryHomeItemSchema,
  industryHomeSchema,
} from '#shared/industry-editions/home.ts';

const CASE_ASSETS = 10;
const CASE_BYTES = 50 * 1024 * 1024;
const caseTimeoutMs = 18_000;

// eslint-disable-next-line no-control-regex -- Control characters are what it looks for.
const unsafeName = /[/\\:\u0000-\u001f\u007f]/;

type FetchAsset = (url: string, init: RequestInit) => Promise<Response>;

/** Turns the server's record into what the window shows. Throws if the record is invalid, and leaves out invalid items. */
export function projectIndustryHome(record: unknown): IndustryHome {
  const { title, input_guide: inputGuide, tags } = industryHomeSchema.parse(record);
  return {
    title,
    ...(inputGuide !== undefined && { inputGuide }),
    tags: tags.map(({ id, name, icon, items, complex_items: cases }) => ({
      id: String(id),
      name,
      ...(icon && { iconUrl: icon.url }),
      ...(icon?.line_token !== undefined && { iconLineToken: icon.line_token }),
      items: [...items, ...cases].flatMap((item) => {
        const { data } = industryHomeItemSchema.safeParse(item);
        return data ? [projectItem(data)] : [];
      }),
    })),
  };
}

/** Downloads the files of an example. They all share one limit of bytes and one of time. */
export async function prepareIndustryCaseMaterials(
  { prompt, inputImages, inputFiles, resources }: IndustryHomeItem,
  fetch: FetchAsset,
  caller?: AbortSignal,
): Promise<IndustryCaseMaterials> {
  if (inputImages.length + inputFiles.length > CASE_ASSETS) {
    throw new CodedError('INDUSTRY_ASSET_COUNT_EXCEEDED');
  }
  const timeout = AbortSignal.timeout(caseTimeoutMs);
  const signal = caller ? AbortSignal.any([caller, timeout]) : timeout;
  let bytesLeft = CASE_BYTES;
  const downloadAll = async (assets: readonly CaseAsset[]): Promise<DownloadedAsset[]> => {
    const downloaded: DownloadedAsset[] = [];
    for (const asset of assets) {
      signal.throwIfAborted();
      const next = await downloadAsset(asset, bytesLeft, signal, fetch);
      bytesLeft -= next.data.length;
      downloaded.push(next);
    }
    return downloaded;
  };
  const images = await downloadAll(inputImages);
  const files = await downloadAll(inputFiles);
  signal.throwIfAborted();
  return { text: prompt, images, files, resources };
}

async function downloadAsset(
  { name, url: address }: CaseAsset,
  maxBytes: number,
  signal: AbortSignal,
  fetch: FetchAsset,
): Promise<DownloadedAsset> {
  const url = URL.parse(address);
  const isSafeUrl = url?.protocol === 'https:' && !url.username && !url.password;
  const isSafeName = name.trim() !== '' && !unsafeName.test(name) && name !== '.' && name !== '..';
  if (!isSafeUrl || !isSafeName) throw new CodedError('INDUSTRY_ASSET_INVALID');
  const init = { credentials: 'omit', redirect: 'error', signal } as const;
  const response = await fetch(url.href, init).catch((cause: unknown) => {
    signal.throwIfAborted();
    throw new CodedError('INDUSTRY_ASSET_UNAVAILABLE', { cause });
  });
  const announced = Number(response.headers.get('content-length') ?? 0);
  if (!response.ok || !response.body || announced > maxBytes) {
    await response.body?.cancel();
    throw new CodedError('INDUSTRY_ASSET_UNAVAILABLE');
  }
  const data = await readBoundedBody(response, maxBytes).catch((cause: unknown) => {
    signal.throwIfAborted();
    const isTooLarge = hasErrorCode(cause, 'BODY_TOO_LARGE');
    const code = isTooLarge ? 'INDUSTRY_ASSET_TOO_LARGE' : 'INDUSTRY_ASSET_UNAVAILABLE';
    throw new CodedError(code, { cause });
  });
  const [type = ''] = (response.headers.get('content-type') ?? '').split(';');
  return {
    name,
    mediaType: type.trim() || 'application/octet-stream',
    data: new Uint8Array(data),
  };
}

function projectItem(item: IndustryHomeItemRecord): IndustryHomeItem {
  const { display_type: displayType, title, prompt, tags, resources } = item;
  const summary = item.summary ?? (item.description || undefined);
  const imageUrl = item.image?.url ?? item.image_url;
  const videoUrl = item.video?.url ?? item.video_url;
  const inputImages = item.input_images.filter((image) => image !== null).map(toAsset);
  const [firstImage] = inputImages;
  return {
    id: `${displayType === 'case' ? 'example' : 'item'}:${item.id}`,
    displayType,
    title,
    prompt,
    ...(item.prompt_display !== undefined && { promptDisplay: item.prompt_display }),
    ...(tags && { tags }),
    ...(summary !== undefined && { summary }),
    ...(imageUrl !== undefined && { imageUrl }),
    ...(videoUrl !== undefined && { videoUrl }),
    ...(displayType === 'artifact' && firstImage && { inputImageUrl: firstImage.url }),
    resources: resources.map((resource) => ({
      ...resource,
      kind: resource.kind === 'expert_kit' ? 'expertKit' : resource.kind,
    })),
    inputImages,
    inputFiles: item.input_files.map(toAsset),
  };
}

function toAsset(asset: IndustryHomeItemRecord['input_files'][number]): CaseAsset {
  const { name, url, content_type: contentType } = asset;
  return { name, url, ...(contentType !== undefined && { contentType }) };
}
