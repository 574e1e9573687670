import type { WebClient } from '@slack/web-api';
import { withDeliverableFile } from '../../framework/media/deliverable-files.ts';
import { isRefusal } from '../slack-api.ts';

interface UploadTarget {
  channelId: string;
  threadTs?: string;
}

interface UploadDeps {
  client: Pick<WebClient, 'files'>;
  fetch: typeof globalThis.fetch;
  /** The ids of the files that Slack may have shared although it did not say so, by their paths. */
  uncertain: Map<string, string>;
}

/**
 * Uploads a file from the disk, without holding it in memory, and shares it in a conversation. Does nothing if an earlier
 * attempt has arrived.
 */
export async function uploadFile(
  { client, fetch, uncertain }: UploadDeps,
  file: { path: string; name: string },
  { channelId, threadTs }: UploadTarget,
): Promise<void> {
  const earlier = uncertain.get(file.path);
  if (earlier !== undefined && (await isShared(client, earlier))) return;
  const { name: filename } = file;
  const id = await withDeliverableFile(file.path, async (body) => {
    const started = await client.files.getUploadURLExternal({ filename, length: body.size });
    if (!started.upload_url || !started.file_id) throw new Error('upload_url_missing');
    const response = await fetch(started.upload_url, { method: 'POST', body });
    if (!response.ok) throw new Error(`upload_failed_${response.status}`);
    return started.file_id;
  });
  const files: [{ id: string; title: string }] = [{ id, title: filename }];
  const destination = threadTs
    ? { channel_id: channelId, thread_ts: threadTs }
    : { channel_id: channelId };
  uncertain.set(file.path, id);
  await client.files.completeUploadExternal({ files, ...destination });
}

async function isShared({ files }: Pick<WebClient, 'files'>, id: string): Promise<boolean> {
  try {
    const { channels = [], groups = [], ims = [] } = (await files.info({ file: id })).file ?? {};
    return channels.length + groups.length + ims.length > 0;
  } catch (error) {
    // Slack does not know a file that was never shared.
    if (isRefusal(error)) return false;
    throw error;
  }
}
