import { useQuery } from '@tanstack/react-query';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { FilePicture } from '../design/file-icon.tsx';
import { useRpc } from '../identity/page-context.ts';

const typesWithThumbnail = /\.(?:docx|xlsx|pptx|pdf|html?)$/i;

/** Fills its parent with a picture of the file's first page, or shows the icon of its type. */
export function FileThumbnail({ file }: { file: ConversationFile }) {
  const { files } = useRpc();
  const { data: facts } = useQuery({
    ...files.inspectFile.queryOptions({ subChatId: file.subChatId, filePath: file.path }),
    enabled: typesWithThumbnail.test(file.path),
    staleTime: 0,
  });
  const version = facts?.state === 'ready' ? facts.modifiedAtMs : undefined;
  const { data: preview } = useQuery({
    queryKey: [...files.thumbnail.queryKey(file), version],
    queryFn: ({ signal }) => files.thumbnail.query(file, { signal }),
    enabled: version !== undefined,
    staleTime: Infinity,
    retry: false,
  });
  const src =
    preview?.type === 'thumbnail' ? `data:${preview.mimeType};base64,${preview.data}` : undefined;
  return <FilePicture name={file.path} src={src} />;
}
