import { artifactIdOf, type ArtifactItem, type ArtifactRecord } from './records.ts';

/** Converts a record of the file store into the form that pages show. */
export function fromDuxoArtifact(record: ArtifactRecord): ArtifactItem {
  const { origin } = record;
  const reference = { resourceType: record.resource_type, resourceId: record.resource_id };
  return {
    ...reference,
    id: artifactIdOf(reference),
    name: record.name,
    category: record.category,
    mimeType: record.mime_type,
    size: record.size,
    createdAt: record.created_at,
    updatedAt: record.updated_at,
    lastOpenedAt: record.last_accessed_at ?? undefined,
    contentRevision: record.content_revision,
    favorite: record.is_favorited,
    capabilities: record.capabilities,
    thumbnailStatus: record.thumbnail?.status,
    ...(origin && {
      origin: { sessionId: origin.session_id, title: origin.session_name ?? '', url: origin.url },
    }),
    ...(record.resource_type === 'duxo_file' && { drivePath: record.path }),
    ...(record.target_url && {
      targetUrl: record.target_url,
      sourceResourceId: record.source_resource_id,
      externalOrgId: record.external_org_id,
    }),
  };
}
