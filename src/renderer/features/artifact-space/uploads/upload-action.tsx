import { useMutation } from '@tanstack/react-query';
import { CloudUpload } from 'lucide-react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ViewedFile } from '#renderer/platform/workbench/viewer-types.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { toConversationFileId } from '#shared/artifact-space/local-ids.ts';
import { artifactSpaceSessionId } from '#shared/artifact-space/records.ts';
import { mapArtifactHttpError } from '../actions/results.ts';
import { rememberUploadStart } from './upload-outcomes.ts';

/** Uploads a copy of the file that a conversation shows. The artifact space shows how the upload goes. */
export default function UploadAction({ file }: { file: ViewedFile }) {
  const { uploadLocal } = useRpc().artifactSpace;
  const upload = useMutation({
    mutationFn: () =>
      uploadLocal
        .mutate({
          resourceType: 'local_file',
          resourceId: toConversationFileId(file),
          shareMode: 'session-share',
        })
        .then(announce, (error) => toast.error(t(mapArtifactHttpError(error)))),
  });
  if (!useFeatureFlag('artifactSpaceEnabled') || file.subChatId === artifactSpaceSessionId)
    return null;
  return (
    <IconButton
      icon={CloudUpload}
      label={t('artifactSpace.uploadCopy')}
      disabled={upload.isPending}
      onClick={() => upload.mutate()}
    />
  );
}

function announce({ id, name }: { id: string; name: string }): void {
  rememberUploadStart(id, { entry: 'viewer' });
  toast(t('artifactSpace.uploadStarted', { name }), {
    action: {
      label: t('artifactSpace.showUploads'),
      onClick: () => mainNavigation.navigate({ type: 'artifact-space' }),
    },
  });
}
