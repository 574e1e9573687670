import { keepPreviousData, skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  ViewerLoading,
  ViewerNotice,
  ViewerProblem,
  ViewerUnavailablePanel,
} from '#renderer/platform/viewers/viewer-states.tsx';
import type { FileViewerProps } from '#renderer/platform/workbench/viewer-types.ts';

export interface TextVersions {
  text: string;
  /** The text before its last change, if the user has seen that. */
  previous?: string;
}

interface FileTextProps {
  file: FileViewerProps['file'];
  children: (versions: TextVersions) => ReactNode;
}

/** Loads a text file for its children, or says why it cannot. */
export function FileText({ file, children }: FileTextProps) {
  const { files } = useRpc();
  const queryClient = useQueryClient();
  const place = { subChatId: file.subChatId, path: file.path };
  const versionsKey = files.readText.queryKey(place);
  // Observing the entry keeps it cached, and lets the file's other viewers share it.
  useQuery({ queryKey: versionsKey, queryFn: skipToken });
  const { data, error } = useQuery({
    queryKey: [...versionsKey, file.version],
    placeholderData: keepPreviousData,
    gcTime: 0,
    queryFn: async ({ signal }) => {
      const preview = await files.readText.query(place, { signal });
      if (preview.state !== 'ready') return preview;
      const text = preview.content;
      const seen = queryClient.getQueryData<TextVersions>(versionsKey);
      const versions = seen?.text === text ? seen : { text, previous: seen?.text };
      queryClient.setQueryData(versionsKey, versions);
      return { ...preview, versions };
    },
  });
  if (error) return <ViewerProblem file={file} error={error} />;
  if (!data) return <ViewerLoading />;
  if (data.state === 'not-supported') return <ViewerUnavailablePanel item={file} />;
  if (data.state === 'failed')
    return <ViewerProblem file={file} reason="viewer.problem.unreadable" />;
  return (
    <>
      {!data.isComplete && <ViewerNotice>{t('viewer.notice.cut')}</ViewerNotice>}
      {children(data.versions)}
    </>
  );
}
