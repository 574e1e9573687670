import { randomUUID } from 'node:crypto';
import { copyFile, constants, mkdir, open, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { detectImageFormat } from '#main/lib/files/images/image-attachment.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { isPublicWebAddress } from '#platform/sandbox-network/public-address.ts';
import { type NetworkFetch, toPublicFetch } from '#main/lib/network/request-options.ts';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import { followRedirects } from '#platform/system/follow-redirects.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { log, ReferenceKitDataError, withFailureCode } from '../errors.ts';
import { extensionOf, isKnownExtension } from '../local-files.ts';
import type {
  DownloadReferenceKitAssets,
  ReferenceKitDownload,
  ReferenceKitDownloadJob,
} from '../types.ts';

const maxAssetBytes = 512 * 1024 * 1024;
/** A kit of the market must not fill the disk, whatever it names. */
const maxKitBytes = 2 * 1024 ** 3;
const headBytes = 256 * 1024;
const parallelDownloads = 4;

/** Requests one address without following redirects. Throws if its host is not on the public internet. */
export type RequestAsset = (url: string, signal: AbortSignal | undefined) => Promise<Response>;

interface DownloadGroup {
  url: string;
  jobs: ReferenceKitDownloadJob[];
  /** The position of its first job, beginning with 1. */
  jobIndex: number;
}

/** Groups the jobs by address, so that each is fetched once. Leaves out those that may not be fetched. */
export function planDownloadGroups(
  jobs: readonly ReferenceKitDownloadJob[],
): Map<string, DownloadGroup> {
  const groups = new Map<string, DownloadGroup>();
  const urlsByTarget = new Map<string, string>();
  for (const [index, job] of jobs.entries()) {
    const { url, expectedBytes } = job;
    const [target, jobIndex] = [path.resolve(job.target), index + 1];
    if (!isPublicWebAddress(url)) {
      log.warn('Reference kit asset download skipped: unsupported URL', { jobIndex });
      continue;
    }
    const isSizeValid =
      expectedBytes === null || (Number.isSafeInteger(expectedBytes) && expectedBytes >= 0);
    const isTargetFree = (urlsByTarget.get(target) ?? url) === url;
    if (!isSizeValid || !isTargetFree) throw new ReferenceKitDataError('invalidResponse');
    urlsByTarget.set(target, url);
    const group = groups.get(url) ?? { url, jobs: [], jobIndex };
    group.jobs.push({ ...job, target });
    groups.set(url, group);
  }
  return groups;
}

/** Follows redirects. Throws "downloadFailed" if one leads to an address that may not be fetched. */
export function fetchWithSafeRedirects(
  url: string,
  signal: AbortSignal | undefined,
  check: () => void,
  request: RequestAsset = requestAsset,
): Promise<Response> {
  return followRedirects(url, async (address) => {
    if (!isPublicWebAddress(address)) throw new ReferenceKitDataError('downloadFailed');
    const response = await request(address, signal);
    check();
    return response;
  });
}

export function createAssetRequest(getFetch: () => NetworkFetch): RequestAsset {
  return (url, signal) =>
    toPublicFetch(getFetch())(url, {
      signal,
      dovriRequestTimeoutMs: 30_000,
      dovriBodyIdleTimeoutMs: 60_000,
    });
}

const requestAsset = createAssetRequest(() => getNetworkRuntime().getFetch());

const extensionsByType: Readonly<Record<string, string | undefined>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/avif': 'avif',
  'image/bmp': 'bmp',
  'image/svg+xml': 'svg',
  'video/mp4': 'mp4',
  'video/webm': 'webm',
  'video/quicktime': 'mov',
  'video/x-m4v': 'm4v',
  'video/ogg': 'ogv',
  'audio/mpeg': 'mp3',
  'audio/mp3': 'mp3',
  'audio/wav': 'wav',
  'audio/x-wav': 'wav',
  'audio/ogg': 'ogg',
  'audio/mp4': 'm4a',
  'audio/x-m4a': 'm4a',
  'audio/flac': 'flac',
  'audio/aac': 'aac',
  'application/pdf': 'pdf',
  'application/msword': 'doc',
  'application/vnd.ms-excel': 'xls',
  'application/vnd.ms-powerpoint': 'ppt',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': 'docx',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': 'xlsx',
  'application/vnd.openxmlformats-officedocument.presentationml.presentation': 'pptx',
  'application/rtf': 'rtf',
  'application/json': 'json',
  'text/markdown': 'md',
  'text/csv': 'csv',
};
/** The types that servers send when they do not know the file. */
const vagueTypes = ['', 'application/octet-stream', 'binary/octet-stream', 'text/plain'];

/** Returns the extension for a downloaded file, or undefined if kits do not hold its type. */
export async function resolveReferenceKitAssetExtension(
  contentType: string | null,
  declared: string,
  readHead: () => Promise<Buffer>,
): Promise<string | undefined> {
  const type = contentType?.split(';')[0]?.trim().toLowerCase() ?? '';
  const known = extensionsByType[type];
  if (known) return known;
  if (!vagueTypes.includes(type)) return undefined;
  const extension = extensionOf(declared);
  if (isKnownExtension(extension)) return extension;
  const head = await readHead();
  const image = extensionsByType[detectImageFormat(head).mediaType];
  if (image) return image;
  if (head.subarray(4, 8).toString('latin1') === 'ftyp') return 'mp4';
  return head.subarray(0, 5).toString('latin1') === '%PDF-' ? 'pdf' : undefined;
}

export function createAssetDownloader(
  request = requestAsset,
  maxTotalBytes = maxKitBytes,
): DownloadReferenceKitAssets {
  return async (jobs, { signal, check = () => {}, onProgress } = {}) => {
    const groups = [...planDownloadGroups(jobs).values()];
    const ending = new AbortController();
    const ended = signal ? AbortSignal.any([signal, ending.signal]) : ending.signal;
    let done = 0;
    let bytes = 0;
    const download = async (group: DownloadGroup): Promise<ReferenceKitDownload[]> => {
      check();
      const files = await downloadGroup(group, { request, signal: ended, check });
      bytes += files.reduce((sum, { size }) => sum + size, 0);
      if (bytes > maxTotalBytes) throw new ReferenceKitDataError('downloadFailed');
      done += 1;
      onProgress?.({ done, total: groups.length });
      return files;
    };
    onProgress?.({ done, total: groups.length });
    return withFailureCode('download', 'downloadFailed', async () => {
      const downloads = mapWithConcurrency(groups, parallelDownloads, (group) =>
        download(group).catch((error: unknown) => {
          // The others would be thrown away.
          ending.abort();
          throw error;
        }),
      );
      return (await downloads).flat();
    });
  };
}

/** Downloads the files of a kit from the public internet. */
export const downloadReferenceKitAssets = createAssetDownloader();

/** Returns an empty list if kits do not hold files of this type. */
async function downloadGroup(
  { url, jobs, jobIndex }: DownloadGroup,
  { request, signal, check }: { request: RequestAsset; signal: AbortSignal; check: () => void },
): Promise<ReferenceKitDownload[]> {
  const [first] = jobs;
  if (!first) return [];
  const response = await fetchWithSafeRedirects(url, signal, check, request);
  const folder = path.dirname(first.target);
  const temporary = path.join(folder, `.${randomUUID()}.tmp`);
  let isSaved = false;
  const save = async (): Promise<void> => {
    if (isSaved) return;
    await mkdir(folder, { recursive: true });
    await downloadToFile(response, temporary, { maxBytes: maxAssetBytes });
    isSaved = true;
  };
  try {
    if (!response.ok) throw new ReferenceKitDataError('downloadFailed');
    const extension = await resolveReferenceKitAssetExtension(
      response.headers.get('content-type'),
      new URL(url).pathname,
      async () => {
        await save();
        return readHead(temporary);
      },
    );
    if (!extension) {
      log.warn('Reference kit asset download skipped: unsupported type', { jobIndex });
      return [];
    }
    await save();
    const { size } = await stat(temporary);
    if (jobs.some(({ expectedBytes }) => expectedBytes !== null && expectedBytes !== size)) {
      throw new ReferenceKitDataError('downloadFailed');
    }
    const written: ReferenceKitDownload[] = [];
    for (const job of jobs) {
      check();
      const file = `${job.target}.${extension}`;
      await mkdir(path.dirname(file), { recursive: true });
      const isRepeated = written.some((download) => download.file === file);
      if (!isRepeated) await copyFile(temporary, file, constants.COPYFILE_EXCL);
      written.push({ job, file, size });
    }
    return written;
  } finally {
    if (!response.bodyUsed) await response.body?.cancel();
    await rm(temporary, { force: true });
  }
}

async function readHead(file: string): Promise<Buffer> {
  const handle = await open(file, 'r');
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(headBytes), 0, headBytes, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await handle.close();
  }
}
