import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { FilePicture } from '#renderer/platform/design/file-icon.tsx';
import { localFileAddress } from '#renderer/platform/desktop/local-file.ts';
import { type ArtifactItem, artifactRef } from '#shared/artifact-space/records.ts';
import { useArtifactSpace } from '../page/space-context.ts';

const localTypesWithThumbnail = /\.(?:docx|xlsx|pptx|pdf|html?)$/i;

function useArtifactPreviewImage(item: ArtifactItem, enabled: boolean) {
  const { procedures, readPreviewImage } = useArtifactSpace();
  const { data, isError, isLoading } = useQuery({
    queryKey: [...procedures.readPreviewImage.queryKey(artifactRef(item)), item.contentRevision],
    queryFn: ({ signal }) => readPreviewImage(item, signal),
    enabled,
    staleTime: Infinity,
    retry: false,
  });
  return { src: data ?? undefined, failed: isError, loading: isLoading };
}

/** Shows a small picture of the artifact, or the icon of its type. Key it by the content revision. */
export function Thumbnail({ item }: { item: ArtifactItem }) {
  const { localPath, origin, category, name } = item;
  const preview = useArtifactPreviewImage(
    item,
    localPath ? localTypesWithThumbnail.test(name) : item.thumbnailStatus !== 'unsupported',
  );
  const [isBroken, setIsBroken] = useState(false);
  const src =
    localPath && category === 'image'
      ? localFileAddress(localPath, origin?.sessionId)
      : preview.src;
  return (
    <span className="flex h-11 w-16 shrink-0 items-center justify-center overflow-hidden rounded-control border border-line bg-sunken text-muted">
      <FilePicture name={name} src={isBroken ? undefined : src} onError={() => setIsBroken(true)} />
    </span>
  );
}
