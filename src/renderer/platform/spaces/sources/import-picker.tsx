import { useQuery } from '@tanstack/react-query';
import { FolderInput } from 'lucide-react';
import { t } from '#renderer/platform/locale/t.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { SourceConnectionNotice, sourceConnectionKey } from './connection-notice.tsx';
import { PickerShell } from './picker-shell.tsx';
import { SourceResourcePicker } from './resource-picker.tsx';
import type { SpaceSource, SpaceSourceApi } from './source-records.ts';

interface ImportPickerProps {
  api: SpaceSourceApi;
  scope: SpaceScope;
  /** Identifies the account and its sign-in. */
  sessionKey: string;
  spaceId: string;
  source: SpaceSource;
  /** Called after an import, to show what is new. */
  onImported: () => Promise<unknown>;
  onClose: () => void;
}

/** Imports documents of a source into a space. A source that is not connected is connected first. */
export function SourceImportPicker(props: ImportPickerProps) {
  const { api, scope, sessionKey, spaceId, source, onClose } = props;
  const connection = useQuery({
    queryKey: [...sourceConnectionKey, sessionKey, spaceId, source],
    queryFn: ({ signal }) => api.connection(scope, spaceId, signal),
    retry: false,
    gcTime: 0,
  });
  const title = t(`spaces.sources.${source}`);
  if (connection.data && !connection.isError) {
    const { id } = connection.data;
    return <SourceResourcePicker key={id} {...props} connectionId={id} title={title} />;
  }
  return (
    <PickerShell
      title={title}
      icon={FolderInput}
      folders={[{ id: undefined, label: t('spaces.sources.root') }]}
      rows={[]}
      isLoading={connection.isPending}
      onRetry={connection.isError ? () => void connection.refetch() : undefined}
      notice={
        connection.data === null && (
          <SourceConnectionNotice key={`${scope.userId}:${scope.orgId}`} api={api} scope={scope} />
        )
      }
      confirm={{ label: t('spaces.sources.next'), isDisabled: true }}
      onClose={onClose}
    />
  );
}
