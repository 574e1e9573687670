/** An upload of a local file into a space, as pages follow it. */
export interface DriveUploadJob {
  id: string;
  name: string;
  status: 'uploading' | 'completed' | 'cancelled' | 'failed';
  /** Bytes that the service has received. */
  loaded: number;
  total: number;
  /** Where the file is or will be. It gets another name if this one is taken. */
  path: string;
  /** Once completed. */
  entryId?: string;
  /** Why it failed, for example "upload_source_changed". */
  errorCode?: string;
}

export type SpacePreviewKind =
  | 'office'
  | 'image'
  | 'audio'
  | 'video'
  | 'pdf'
  | 'html'
  | 'markdown'
  | 'text'
  | 'unsupported';

export interface SpacePreview {
  kind: SpacePreviewKind;
  /** False if the file is too large to be shown. */
  isShown: boolean;
  name: string;
  sizeBytes: number;
  version: string;
  /** The logical address from which this window loads the file, until the preview is revoked. Only for what is shown. */
  address?: string;
}
