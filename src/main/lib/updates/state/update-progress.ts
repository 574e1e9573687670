import type { UpdateProgress } from '#shared/updates/update-state.ts';

/** What the progress of one download is computed from. The functions below update it. */
export interface DownloadProgress {
  /** The phase that the download is in, if it may fall back from a delta to the full package. */
  downloadPhase?: 'delta' | 'full_fallback';
  /** The percentage at which the full package took over. */
  fallbackProgressFloor?: number;
  lastProgressPercent?: number;
  /** Is absent if the size is unknown. */
  totalBytes?: number;
  lastProgressAt?: number;
  lastProgressBytes?: number;
  smoothedBytesPerSecond?: number;
}

interface ProgressOptions {
  installing?: boolean;
  bytesPerSecond?: number;
  preparing?: boolean;
}

/** A delta download ends here, and leaves the rest to its application. */
export const DELTA_DOWNLOAD_CEILING = 90;
/** The share of a full package's progress that its download takes; installing takes the rest. */
export const FULL_FALLBACK_DOWNLOAD_WEIGHT = 0.9;
export const FULL_FALLBACK_PROGRESS_CEILING = 99;
/** The weight of the latest sample. */
const SPEED_SMOOTHING_ALPHA = 0.3;

/** Returns the progress that pages show. Its percentage never goes back within a download that has a phase. */
export function buildProgress(
  download: DownloadProgress,
  fraction: number,
  transferred: number,
  { installing = false, bytesPerSecond = 0, preparing = false }: ProgressOptions = {},
): UpdateProgress {
  const done = Math.min(Math.max(fraction, 0), 1) || 0;
  const { downloadPhase, lastProgressPercent = 0 } = download;
  let percent = overallPercent(download, done, installing);
  if (downloadPhase) {
    percent = Math.max(lastProgressPercent, percent);
    download.lastProgressPercent = percent;
  }
  const phase = findPhase(download, installing, preparing);
  return {
    percent,
    ...(!installing && { downloadPercent: preparing ? 100 : done * 100 }),
    overall: downloadPhase !== undefined,
    ...(phase && { phase }),
    bytesPerSecond,
    transferred,
    total: download.totalBytes ?? 0,
    installing,
  };
}

/** Continues with the full package where the delta has stopped. */
export function startFullFallback(download: DownloadProgress, totalBytes?: number): void {
  download.downloadPhase = 'full_fallback';
  download.fallbackProgressFloor = download.lastProgressPercent ?? 0;
  download.totalBytes = totalBytes;
}

/** Returns the smoothed speed in bytes per second. */
export function updateDownloadSpeed(
  download: DownloadProgress,
  bytes: number,
  now: number,
): number {
  const { lastProgressAt, lastProgressBytes = 0, smoothedBytesPerSecond: previous } = download;
  download.lastProgressAt = now;
  download.lastProgressBytes = bytes;
  if (lastProgressAt === undefined || now <= lastProgressAt || bytes < lastProgressBytes) {
    return previous ?? 0;
  }
  const instant = ((bytes - lastProgressBytes) / (now - lastProgressAt)) * 1000;
  const smoothed =
    previous === undefined
      ? instant
      : previous * (1 - SPEED_SMOOTHING_ALPHA) + instant * SPEED_SMOOTHING_ALPHA;
  download.smoothedBytesPerSecond = smoothed;
  return smoothed;
}

export interface UpdaterFailure {
  code:
    | 'package_signature_failed'
    | 'package_integrity_failed'
    | 'activation_failed'
    | 'install_failed';
  stage: 'validation' | 'download' | 'activation' | 'install';
}

/** Returns the class of the updater's failure, and the stage at which it happened. */
export function classifyUpdaterFailure(message: string): UpdaterFailure {
  const text = message.toLowerCase();
  if (text.includes('signature')) return { code: 'package_signature_failed', stage: 'validation' };
  if (/download|integrity|sha512|md5|size/.test(text)) {
    const stage = text.includes('download') ? 'download' : 'validation';
    return { code: 'package_integrity_failed', stage };
  }
  if (/activate|finalize/.test(text)) return { code: 'activation_failed', stage: 'activation' };
  return { code: 'install_failed', stage: 'install' };
}

const downloadErrors = [
  [
    /econnreset|econnrefused|enotfound|network|socket hang up|fetch failed/,
    'download_network_error',
  ],
  [/checksum|hash|integrity/, 'download_checksum_mismatch'],
  [/enospc|no space|disk full/, 'download_disk_full'],
  [/extract|decompress|unzip|\b(?:un)?tar\b/, 'download_extract_failed'],
  [/timeout|timed out/, 'download_timeout'],
  [/http(?:(?!http).)*\b[45]\d\d\b/s, 'download_http_error'],
  [/abort|cancell?ed/, 'download_aborted'],
] as const;
type DownloadErrorClass = (typeof downloadErrors)[number][1] | 'download_unknown';

export function classifyDownloadError(message: string | undefined): DownloadErrorClass {
  const text = message?.toLowerCase() ?? '';
  return downloadErrors.find(([pattern]) => pattern.test(text))?.[1] ?? 'download_unknown';
}

function overallPercent(download: DownloadProgress, done: number, installing: boolean): number {
  if (download.downloadPhase === 'delta') return done * DELTA_DOWNLOAD_CEILING;
  if (download.downloadPhase === undefined) return done * 100;
  const floor = download.fallbackProgressFloor ?? 0;
  const weight = FULL_FALLBACK_DOWNLOAD_WEIGHT;
  const share = installing ? weight + done * (1 - weight) : done * weight;
  return floor + share * (FULL_FALLBACK_PROGRESS_CEILING - floor);
}

function findPhase(
  { downloadPhase }: DownloadProgress,
  installing: boolean,
  preparing: boolean,
): UpdateProgress['phase'] {
  if (preparing || installing) return 'preparing';
  return downloadPhase === 'full_fallback' ? 'fullDownload' : undefined;
}
