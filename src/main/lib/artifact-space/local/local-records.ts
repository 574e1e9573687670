import { fromDuxoArtifact } from '#shared/artifact-space/items.ts';
import type { ArtifactItem, ArtifactRecord } from '#shared/artifact-space/records.ts';
import type { InspectedFile } from './inspect-file.ts';

export interface LocalArtifactRow extends Omit<InspectedFile, 'searchName'> {
  resourceId: string;
  createdAt: number;
  lastAccessedAt: number | null;
  favoritedAt: number | null;
  chatId: string;
  subChatId: string;
  sessionName: string | null;
  /** 1 if a visible conversation has created the file. */
  isCreated: number;
}

const toIso = (time: number): string => new Date(time).toISOString();

/** Returns an indexed file in the form that the cloud service uses. */
export function artifact(row: Omit<LocalArtifactRow, 'chatId' | 'isCreated'>): ArtifactRecord {
  return {
    resource_type: 'local_file',
    resource_id: row.resourceId,
    name: row.name,
    path: `/artifacts/${row.resourceId}/${row.name}`,
    category: row.category,
    extension: row.extension,
    mime_type: row.mimeType,
    size: row.size,
    created_at: toIso(row.createdAt),
    updated_at: toIso(row.updatedAt),
    content_revision: row.contentRevision,
    last_accessed_at: row.lastAccessedAt === null ? null : toIso(row.lastAccessedAt),
    is_favorited: row.favoritedAt !== null,
    favorited_at: row.favoritedAt === null ? null : toIso(row.favoritedAt),
    origin: { session_id: row.subChatId, session_name: row.sessionName },
    thumbnail: { status: 'none', content_revision: row.contentRevision },
    capabilities: {
      can_preview: false,
      can_download: false,
      can_rename: false,
      can_delete: false,
      can_attach_to_chat: false,
    },
  };
}

export interface DiscoveredArtifact {
  artifact: ArtifactRecord;
  canonicalPath: string;
  /** False for a file of the user's own, which can be deleted only where the user keeps it. */
  isCreated: boolean;
}

export function fromDiscoveredArtifact(discovered: DiscoveredArtifact): ArtifactItem {
  return {
    ...fromDuxoArtifact(discovered.artifact),
    localPath: discovered.canonicalPath,
    localStatus: 'available',
    thumbnailStatus: 'unsupported',
    capabilities: {
      can_preview: true,
      can_attach_to_chat: true,
      can_download: false,
      can_rename: false,
      can_delete: discovered.isCreated,
    },
  };
}
