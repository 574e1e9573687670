import { stat } from 'node:fs/promises';
import { delay } from '#shared/async/abort.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';

type Authorize = (file: ConversationFile) => Promise<string>;

const pauseMs = 250;
const longestStoringMs = 3000;

/**
 * Authorises files that the agent has just written outside the conversation's folders. Only the stored answer shows
 * that they belong to it, and a running answer is stored about once a second.
 */
export function authorizeOnceStored(authorize: Authorize): Authorize {
  return async (file) => {
    for (;;) {
      try {
        return await authorize(file);
      } catch (error) {
        const mayBeStoredSoon = hasErrorCode(error, 'FILE_ACCESS_DENIED') && (await isNew(file));
        if (!mayBeStoredSoon) throw error;
        await delay(pauseMs);
      }
    }
  };
}

async function isNew({ path }: ConversationFile): Promise<boolean> {
  const written = await stat(path).catch(() => undefined);
  return written !== undefined && Math.abs(Date.now() - written.mtimeMs) < longestStoringMs;
}
