import type { DrivePreview } from '#shared/spaces/drive.ts';
import type { SpacePreviewKind } from '#shared/spaces/transfers.ts';

/** A preview whose members have been checked. */
export interface UsablePreview extends DrivePreview {
  viewer: string;
  mime_type: string;
  file_name: string;
  size_bytes: number;
  version: string;
}

export interface PreviewPolicy {
  kind: SpacePreviewKind;
  /** False for files that take too long to load as a whole. */
  isShown: boolean;
}

const mebibyte = 1024 * 1024;
/** Sound and films load while they play. */
const maxBytes: Record<SpacePreviewKind, number> = {
  office: Infinity,
  image: 50 * mebibyte,
  audio: Infinity,
  video: Infinity,
  pdf: 100 * mebibyte,
  html: 30 * mebibyte,
  markdown: 2 * mebibyte,
  text: 2 * mebibyte,
  unsupported: 0,
};
const kindOfViewer: Readonly<Record<string, SpacePreviewKind>> = {
  image: 'image',
  audio: 'audio',
  video: 'video',
  pdf: 'pdf',
  html_sandbox: 'html',
};

/** Returns the preview, or undefined if the file cannot be shown with it. */
export function usableDrivePreview(preview: DrivePreview): UsablePreview | undefined {
  const { type, viewer, mime_type, file_name, size_bytes, version } = preview;
  const members = { viewer, mime_type, file_name, size_bytes, version };
  if (Object.values(members).includes(undefined)) return undefined;
  const { url, url_expires_in: seconds = 0, weboffice } = preview;
  const isDirect = type === 'direct' && url && Number.isFinite(seconds) && seconds > 0;
  const isOffice =
    type === 'weboffice' &&
    viewer === 'office' &&
    weboffice?.permission === 'readonly' &&
    weboffice.weboffice_url;
  return isDirect || isOffice ? (preview as UsablePreview) : undefined;
}

export function resolveSpacePreview(preview: UsablePreview): PreviewPolicy {
  return policyForKind(findKind(preview), preview.size_bytes);
}

function findKind({ type, viewer, mime_type, file_name }: UsablePreview): SpacePreviewKind {
  if (type === 'weboffice') return viewer === 'office' ? 'office' : 'unsupported';
  if (type !== 'direct') return 'unsupported';
  if (viewer !== 'text') return kindOfViewer[viewer] ?? 'unsupported';
  const isMarkdown =
    /\.(?:mdx?|markdown)$/i.test(file_name) || /^text\/(?:x-)?markdown(?:;|$)/i.test(mime_type);
  return isMarkdown ? 'markdown' : 'text';
}

function policyForKind(kind: SpacePreviewKind, sizeBytes: number): PreviewPolicy {
  return { kind, isShown: kind !== 'unsupported' && sizeBytes <= maxBytes[kind] };
}
