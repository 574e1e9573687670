import path from 'node:path';
import { isRecord } from '#shared/json.ts';

/** A tab as the restore file keeps it. */
export interface RestoreEntry {
  tabId: string;
  /** Empty for a blank tab and for a local document. */
  url: string;
  /** The local HTML document that the tab shows. */
  filePath?: string;
  description: string;
  title: string;
  createdAt: number;
  /** Set if the user opened an address of this machine, such as "http://localhost:3000". */
  mayUseLoopback?: true;
}

const htmlExtension = /\.html?$/i;

export function isHtmlPath(file: string): boolean {
  return htmlExtension.test(file);
}

export function isRestoreEntry(value: unknown): value is RestoreEntry {
  if (!isRecord(value)) return false;
  const { tabId, url, filePath, description, title, createdAt, mayUseLoopback } = value;
  const hasTexts = [tabId, url, description, title].every((text) => typeof text === 'string');
  if (!hasTexts || tabId === '' || !Number.isFinite(createdAt)) return false;
  if (url !== '' && !URL.canParse(String(url))) return false;
  if (mayUseLoopback !== undefined && mayUseLoopback !== true) return false;
  if (filePath === undefined) return true;
  return (
    typeof filePath === 'string' && path.isAbsolute(filePath) && isHtmlPath(filePath) && url === ''
  );
}

export function isRestoreEntryList(value: unknown): value is RestoreEntry[] {
  return Array.isArray(value) && value.every(isRestoreEntry);
}
