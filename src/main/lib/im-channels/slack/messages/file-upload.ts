import type { WebClient } from '@slack/web-api';
import { openDeliverableFile } from '../../replies/deliverable-files.ts';

interface UploadTarget {
  channelId: string;
  threadTs?: string;
}

/** Uploads a file from the disk, without holding it in memory, and shares it in a conversation. */
export async function uploadFile(
  { client, fetch }: { client: Pick<WebClient, 'files'>; fetch: typeof globalThis.fetch },
  file: { path: string; name: string },
  { channelId, threadTs }: UploadTarget,
): Promise<void> {
  const content = await openDeliverableFile(file.path);
  const { name: filename } = file;
  const started = await client.files.getUploadURLExternal({ filename, length: content.size });
  if (!started.upload_url || !started.file_id) throw new Error('upload_url_missing');
  const response = await fetch(started.upload_url, { method: 'POST', body: content });
  if (!response.ok) throw new Error(`upload_failed_${response.status}`);
  const files: [{ id: string; title: string }] = [{ id: started.file_id, title: filename }];
  const destination = threadTs
    ? { channel_id: channelId, thread_ts: threadTs }
    : { channel_id: channelId };
  await client.files.completeUploadExternal({ files, ...destination });
}
