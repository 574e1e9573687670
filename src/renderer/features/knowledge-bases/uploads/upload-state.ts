import type { LabelKey } from '#shared/locale/page-texts.ts';

export interface FailedUpload {
  name: string;
  reason: LabelKey;
}

/** The progress of the files that are being added to a notebook, or the result. */
export interface UploadState {
  isUploading: boolean;
  total: number;
  done: number;
  /** How much of the current file has been sent, from 0 to 1. */
  percent: number;
  failed: readonly FailedUpload[];
}

export const newUpload: UploadState = {
  isUploading: true,
  total: 0,
  done: 0,
  percent: 0,
  failed: [],
};

export type UploadStatus = 'uploading' | 'success' | 'partial';

export function statusOf({ isUploading, failed }: UploadState): UploadStatus {
  if (isUploading) return 'uploading';
  return failed.length > 0 ? 'partial' : 'success';
}

/** Groups the files that failed for the same reason. */
export function groupFailures(
  failed: readonly FailedUpload[],
): { reason: LabelKey; names: string[] }[] {
  const groups = new Map<LabelKey, string[]>();
  for (const { name, reason } of failed) groups.set(reason, [...(groups.get(reason) ?? []), name]);
  return Array.from(groups, ([reason, names]) => ({ reason, names }));
}
