import type { Drive, DriveItem, Permission } from '@microsoft/microsoft-graph-types';
import type { GraphClient } from '../graph/graph-client.ts';
import { graphPath } from '../graph/graph-path.ts';
import { nameGrantees } from './read-files.ts';

/** Names those who can open a file, or what is put into a folder, apart from the user. */
export async function listAudience(graph: GraphClient, item: DriveItem): Promise<string[]> {
  // A folder of somebody else can have a shortcut in the user's drive.
  const { id, parentReference } = item.remoteItem ?? item;
  const driveId = parentReference?.driveId;
  const own = await graph.get<Drive>('/me/drive', { $select: 'id' });
  if (!driveId || driveId !== own.id) return [await nameDrive(graph, driveId)];
  if (item.root) return [];
  const path = `${graphPath`/drives/${driveId}/items/${id ?? ''}`}/permissions`;
  const permissions = await graph.getAll<Permission>(path);
  return permissions.filter(({ roles }) => !roles?.includes('owner')).map(nameGrantees);
}

/** The user may be allowed to write to one folder of a drive, but not to see the drive itself. */
async function nameDrive(graph: GraphClient, driveId: string | null | undefined): Promise<string> {
  const drive = driveId
    ? await graph
        .get<Drive>(graphPath`/drives/${driveId}`, { $select: 'name,owner' })
        .catch(() => undefined)
    : undefined;
  const { user, group } = (drive?.owner ?? {}) as Record<string, { displayName?: string }>;
  const owner = user?.displayName ?? group?.displayName;
  return [drive?.name, owner && `(${owner})`].filter(Boolean).join(' ') || "Other people's drive";
}
