import type { drive_v3 as Drive } from '@googleapis/drive';
import { parseDriveFileId } from './drive-id.ts';

export type NativeKind = 'document' | 'spreadsheet' | 'presentation';

export const nativeTypes: Readonly<Record<NativeKind, string>> = {
  document: 'application/vnd.google-apps.document',
  spreadsheet: 'application/vnd.google-apps.spreadsheet',
  presentation: 'application/vnd.google-apps.presentation',
};

export const folderType = 'application/vnd.google-apps.folder';

const office = 'application/vnd.openxmlformats-officedocument';

/** The file types of other office programs. */
export const officeTypes: Readonly<Record<NativeKind, string>> = {
  document: `${office}.wordprocessingml.document`,
  spreadsheet: `${office}.spreadsheetml.sheet`,
  presentation: `${office}.presentationml.presentation`,
};

const editorPaths: Readonly<Record<NativeKind, string>> = {
  document: 'document',
  spreadsheet: 'spreadsheets',
  presentation: 'presentation',
};

export function isNativeKind(value: unknown): value is NativeKind {
  return typeof value === 'string' && Object.hasOwn(nativeTypes, value);
}

export function findNativeKind(mimeType: string | null | undefined): NativeKind | undefined {
  const kinds = Object.keys(nativeTypes) as NativeKind[];
  return kinds.find((kind) => nativeTypes[kind] === mimeType);
}

/** Returns the address of the web page that edits the file. */
export function buildEditorUrl(kind: NativeKind, id: string): string {
  return `https://docs.google.com/${editorPaths[kind]}/d/${id}`;
}

export function buildFileUrl({ id, mimeType, webViewLink }: Drive.Schema$File): string | undefined {
  if (webViewLink) return webViewLink;
  const kind = findNativeKind(mimeType);
  return kind && id ? buildEditorUrl(kind, id) : undefined;
}

/** Returns the id that one of the two arguments names. The id wins over the address. */
export function resolveFileId(
  input: Readonly<Record<string, unknown>>,
  family: NativeKind | 'template_presentation',
  label: string,
): string {
  const id = input[`${family}_id`];
  const url = input[`${family}_url`];
  if (typeof id === 'string' && id) return id;
  if (typeof url === 'string' && url) return parseDriveFileId(url);
  throw new Error(`${label}: ${family}_id or ${family}_url is required`);
}

/** Throws an error that names the missing argument. */
export function requireText(value: unknown, argument: string, label: string): string {
  if (typeof value === 'string' && value) return value;
  throw new Error(`${label}: ${argument} is required`);
}

/** Starts the message of a refused request. */
export function failureOf(label: string): string {
  return `${label} failed with status`;
}
