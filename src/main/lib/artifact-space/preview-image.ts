import { getDocumentPreviews } from '#main/lib/files/thumbnails/document-previews.ts';
import type { ArtifactReference } from '#shared/artifact-space/records.ts';
import { getArtifactSpace } from './artifact-space.ts';

/** Returns a thumbnail as a data URL, or null if the artifact has none. */
export async function readPreviewImage(reference: ArtifactReference): Promise<string | null> {
  const { local, cloud } = getArtifactSpace();
  if (reference.resourceType === 'local_file') {
    const { canonicalPath } = await local.resolve(reference.resourceId);
    const preview = await getDocumentPreviews().extractPreview(canonicalPath);
    return preview.type === 'thumbnail' ? `data:${preview.mimeType};base64,${preview.data}` : null;
  }
  const { items } = await cloud.client(cloud.capture()).thumbnails([reference], true);
  return items[0]?.thumbnail?.data_url ?? null;
}
