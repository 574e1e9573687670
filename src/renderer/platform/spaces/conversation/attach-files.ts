import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { CodedError } from '#shared/errors.ts';
import type { SpaceMessage } from '#shared/spaces/conversation.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';

/** Puts the files of a message among the attachments in the space's drive, and shows the progress. */
export async function uploadAttachments(
  { drive }: Pick<RpcApi['collaborationSpace'], 'drive'>,
  place: Omit<SpaceDriveContext, 'collection'>,
  paths: readonly string[],
): Promise<SpaceMessage['files']> {
  const context = { ...place, collection: 'attachments' as const };
  const files: SpaceMessage['files'] = [];
  for (const path of paths) {
    const started = await drive.startFileUpload.mutate({ context, directory: '/', path });
    const { id, name } = started;
    toast.info(t('spaceChat.uploading', { name }), { id, duration: Infinity });
    const job = await drive.waitLocalArtifactUpload
      .query({ context, id })
      .finally(() => toast.dismiss(id));
    if (job.status !== 'completed' || job.entryId === undefined) {
      throw new CodedError('SPACE_UPLOAD_FAILED', { cause: job.errorCode });
    }
    files.push({
      entryId: job.entryId,
      collection: context.collection,
      name: job.name,
      sizeBytes: job.total,
    });
  }
  return files;
}
