import type { ArtifactItem } from './records.ts';

export type UploadErrorReason =
  | 'uncertain'
  | 'changed'
  | 'tooLarge'
  | 'storageFull'
  | 'unavailable'
  | 'forbidden'
  | 'network'
  | 'unknown';

export interface UploadJob {
  id: string;
  name: string;
  status: 'uploading' | 'completed' | 'cancelled' | 'failed';
  phase: 'preparing' | 'uploading' | 'resolving' | 'confirming' | 'completed';
  loaded: number;
  total: number;
  artifact?: ArtifactItem;
  errorCode?: string;
  errorReason?: UploadErrorReason;
}

const reasonsByCode: Partial<Record<string, UploadErrorReason>> = {
  UPLOAD_RESULT_UNCERTAIN: 'uncertain',
  VERSION_CONFLICT: 'changed',
  FILE_TOO_LARGE: 'tooLarge',
  STORAGE_FULL: 'storageFull',
  ENOENT: 'unavailable',
  LOCAL_ARTIFACT_UNAVAILABLE: 'unavailable',
  NETWORK_UNAVAILABLE: 'network',
};

export function resolveArtifactUploadErrorReason(code = '', status = 0): UploadErrorReason {
  const known = reasonsByCode[code];
  if (known) return known;
  if (status === 401 || status === 403) return 'forbidden';
  if (status === 413) return 'tooLarge';
  return status === 408 || status >= 502 ? 'network' : 'unknown';
}
