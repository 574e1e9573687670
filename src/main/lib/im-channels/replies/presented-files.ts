import path from 'node:path';
import { provideChannelDelivery } from '#main/lib/host-tools/present-files/channel-delivery.ts';
import { provideImResultDelivery } from '#main/lib/media/results/delivery.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { AssertDeliverableFile } from './answer-media.ts';
import type { ReplyChannels } from './channel-access.ts';
import { toRequest } from '../framework/platform-adapter/message-requests.ts';
import type { ReplyDelivery } from './reply-delivery.ts';
import type { ReplyDispatcher } from './reply-dispatcher.ts';
import { mediaTypeOf } from '../framework/platform-adapter/reply-media.ts';
import type { DeliveryOutcome } from '../framework/plugins/reply-records.ts';
import type { ReplyWatch } from './reply-watch.ts';

interface Deps {
  channels: Pick<ReplyChannels, 'getPlugin'>;
  dispatcher: Pick<ReplyDispatcher, 'getWatch' | 'upsertPendingMedia'>;
  delivery: Pick<ReplyDelivery, 'send'>;
  assertDeliverableFile: AssertDeliverableFile;
}

interface PresentedFile {
  hostPath: string;
  fileName?: string;
}

type FileDelivery = { path: string; status: DeliveryOutcome['status']; error?: string };

/** Sends the files of the agent's tools to the conversation from which their turn came, until disposed. */
export function followPresentedFiles(deps: Deps): Dispose {
  const { dispatcher } = deps;
  const stopPresented = provideChannelDelivery((subChatId) => {
    const watch = dispatcher.getWatch(subChatId);
    return watch && ((files) => deliverPresentedFiles(files, watch, deps));
  });
  const stopResults = provideImResultDelivery((subChatId, files) => {
    const watch = dispatcher.getWatch(subChatId);
    if (!watch) return;
    for (const file of files) {
      const artifact = { artifactId: file, path: file, mediaType: mediaTypeOf(file) } as const;
      dispatcher.upsertPendingMedia(watch, { ...artifact, disposition: 'published' });
    }
  });
  return () => {
    stopPresented();
    stopResults();
  };
}

/** Sends each file at once, so that the agent knows which of them have arrived. */
export async function deliverPresentedFiles(
  files: readonly PresentedFile[],
  watch: ReplyWatch,
  { channels, delivery, assertDeliverableFile }: Deps,
): Promise<FileDelivery[]> {
  const { subChatId, channelId } = watch;
  const supported = channels.getPlugin(channelId)?.message.capabilities.content.media ?? [];
  const results: FileDelivery[] = [];
  for (const { hostPath, fileName = path.basename(hostPath) } of files) {
    // Whatever becomes of it, the answer does not bring the file again.
    watch.sentFiles.add(hostPath);
    const mediaType = mediaTypeOf(hostPath);
    if (!supported.includes(mediaType)) {
      const error = 'The chat app does not take files of this kind';
      results.push({ path: hostPath, status: 'failed', error });
      continue;
    }
    try {
      const source = {
        kind: 'local-file',
        path: await assertDeliverableFile(hostPath, { subChatId, channelId }),
      } as const;
      watch.messageCount += 1;
      const item = { id: hostPath, mediaType, source, fileName };
      const id = `${watch.lane}:file:${watch.messageCount}`;
      const { status, error } = await delivery.send(
        toRequest(watch, id, { kind: 'media', items: [item] }),
      );
      results.push({ path: hostPath, status, ...(error && { error: error.message }) });
    } catch (error) {
      results.push({ path: hostPath, status: 'failed', error: errorMessage(error) });
    }
  }
  return results;
}
