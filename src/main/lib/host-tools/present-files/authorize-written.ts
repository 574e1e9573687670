import { stat } from 'node:fs/promises';
import { delay } from '#shared/async/abort.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';

type Authorize = (file: ConversationFile) => Promise<string>;

const pauseMs = 250;
const storeTimeoutMs = 3000;
/** Reading a file leaves no trace of its time, so each refused file costs this wait. */
const readTimeoutMs = 1000;
/** What the agent wrote before that has been stored long ago. */
const recentWriteMs = 60_000;

/**
 * Authorises files that the agent has just written or read outside the conversation's folders. Only the stored answer
 * shows that they belong to it, and it is stored a little late.
 */
export function authorizeOnceStored(authorize: Authorize): Authorize {
  return async (file) => {
    const start = Date.now();
    for (;;) {
      try {
        return await authorize(file);
      } catch (error) {
        const isUnknown = hasErrorCode(error, 'FILE_ACCESS_DENIED');
        const timeout = (await isNew(file)) ? storeTimeoutMs : readTimeoutMs;
        if (!isUnknown || Date.now() - start > timeout) throw error;
        await delay(pauseMs);
      }
    }
  };
}

async function isNew({ path }: ConversationFile): Promise<boolean> {
  const written = await stat(path).catch(() => undefined);
  return written !== undefined && Math.abs(Date.now() - written.mtimeMs) < recentWriteMs;
}
