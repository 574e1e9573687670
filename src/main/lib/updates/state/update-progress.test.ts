import { expect, test } from 'vitest';
import {
  buildProgress,
  classifyDownloadError,
  classifyUpdaterFailure,
  DELTA_DOWNLOAD_CEILING,
  type DownloadProgress,
  FULL_FALLBACK_PROGRESS_CEILING,
  startFullFallback,
  updateDownloadSpeed,
} from './update-progress.ts';

test('the percentage never goes back when the full package follows a delta', () => {
  const download: DownloadProgress = { downloadPhase: 'delta', totalBytes: 100 };
  const half = buildProgress(download, 0.5, 50);
  expect(half).toMatchObject({ percent: DELTA_DOWNLOAD_CEILING / 2, total: 100, overall: true });
  startFullFallback(download, 1000);
  const reports = [
    buildProgress(download, 0, 0),
    buildProgress(download, 0.4, 400),
    buildProgress(download, 0.2, 200),
    buildProgress(download, 1, 1000, { preparing: true }),
    buildProgress(download, 0, 1000, { installing: true }),
    buildProgress(download, 1, 1000, { installing: true }),
  ];
  const percentages = [half, ...reports].map(({ percent }) => percent);
  expect(percentages).toEqual(percentages.toSorted((a, b) => a - b));
  expect(percentages.at(-1)).toBe(FULL_FALLBACK_PROGRESS_CEILING);
  expect(reports[1]).toMatchObject({ phase: 'fullDownload', downloadPercent: 40, total: 1000 });
  expect(reports[3]).toMatchObject({ phase: 'preparing', downloadPercent: 100 });
  expect(reports[5]).not.toHaveProperty('downloadPercent');
  expect(buildProgress({}, 3, 0)).toMatchObject({ percent: 100, overall: false });
});

test('the speed is smoothed, and unusable samples leave it as it is', () => {
  const download: DownloadProgress = {};
  const samples = [
    [0, 0],
    [1000, 1000],
    [9000, 1000],
    [500, 2000],
  ] as const;
  const speeds = samples.map(([bytes, now]) => updateDownloadSpeed(download, bytes, now));
  expect(speeds).toEqual([0, 1000, 1000, 1000]);
  const next = updateDownloadSpeed(download, 2500, 3000);
  expect(next).toBeGreaterThan(1000);
  expect(next).toBeLessThan(2000);
});

test.each([
  ['Download failed: wrong signature', 'package_signature_failed', 'validation'],
  ['The download was cut off', 'package_integrity_failed', 'download'],
  ['Wrong SHA512', 'package_integrity_failed', 'validation'],
  ['Could not finalize', 'activation_failed', 'activation'],
  ['EACCES', 'install_failed', 'install'],
])('the updater failure "%s" is %s in the stage %s', (message, code, stage) => {
  expect(classifyUpdaterFailure(message)).toEqual({ code, stage });
});

test.each([
  ['fetch failed', 'download_network_error'],
  ['Checksum mismatch after a timeout', 'download_checksum_mismatch'],
  ['ENOSPC: no space left on device', 'download_disk_full'],
  ['tar: unexpected end', 'download_extract_failed'],
  ['The request timed out before it could start', 'download_timeout'],
  ['HTTP 503', 'download_http_error'],
  ['HTTP 200 with 4096 bytes', 'download_unknown'],
  ['This operation was aborted', 'download_aborted'],
  [undefined, 'download_unknown'],
])('the download error "%s" is %s', (message, expected) => {
  expect(classifyDownloadError(message)).toBe(expected);
});
