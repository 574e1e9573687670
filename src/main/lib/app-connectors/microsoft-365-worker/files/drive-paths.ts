import path from 'node:path';
import type { DriveItem } from '@microsoft/microsoft-graph-types';
import { encodeSegment, graphPath } from '../graph/graph-path.ts';

export interface DriveUploadTarget {
  driveId: string;
  /** An item whose content is replaced. */
  targetItemId?: string;
  /** The folder for a new item. "root" or nothing stands for the top of the drive. */
  parentItemId?: string;
  fileName?: string;
  localPath: string;
  conflictBehavior?: string;
}

/** Returns the path to which the content of a file is sent. */
export function buildDriveUploadPath({
  driveId,
  targetItemId,
  parentItemId,
  fileName,
  localPath,
  conflictBehavior,
}: DriveUploadTarget): string {
  const drive = graphPath`/drives/${driveId}`;
  const parent = parentItemId?.trim();
  const name = fileName || path.basename(localPath);
  let content: string;
  if (targetItemId) content = `${drive}/items/${encodeSegment(targetItemId)}/content`;
  else if (parent && parent !== 'root') {
    content = `${drive}/items/${encodeSegment(parent)}:/${encodeSegment(name)}:/content`;
  } else content = `${drive}/root:/${encodeSegment(name)}:/content`;
  return conflictBehavior
    ? `${content}?@microsoft.graph.conflictBehavior=${encodeURIComponent(conflictBehavior)}`
    : content;
}

/** Names an item so that it is found in whichever drive it is. */
export function toItemReference({ id, parentReference, remoteItem }: DriveItem): string {
  const driveId = remoteItem?.parentReference?.driveId ?? parentReference?.driveId;
  return `${driveId}:${remoteItem?.id ?? id}`;
}

export const itemHint = 'Id from a result, a path such as /Reports/plan.docx, or a sharing link';

/** Returns the path of an item that is named by its reference, by its place in the drive or by a link. */
export function resolveItem(item: string, drive: string): string {
  const text = item.trim();
  if (/^https:\/\//i.test(text)) {
    return `/shares/u!${Buffer.from(text).toString('base64url')}/driveItem`;
  }
  if (text === '/' || text === 'root') return `${drive}/root`;
  if (text.startsWith('/')) {
    const segments = text.split('/').filter(Boolean);
    return `${drive}/root:/${segments.map(encodeSegment).join('/')}:`;
  }
  const [driveId, itemId] = text.split(':');
  if (!driveId || !itemId) return `${drive}/items/${encodeSegment(text)}`;
  return graphPath`/drives/${driveId}/items/${itemId}`;
}
