import { delay } from '#shared/async/abort.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';

type Authorize = (file: ConversationFile) => Promise<string>;

const storingTimesMs = [500, 1000, 1500];

/**
 * Authorises files that the agent has just written outside the conversation's folders. Only the stored answer shows
 * that they belong to it, and a running answer is stored about once a second.
 */
export function authorizeOnceStored(authorize: Authorize, pausesMs = storingTimesMs): Authorize {
  return async (file) => {
    for (const pause of pausesMs) {
      try {
        return await authorize(file);
      } catch (error) {
        if (!hasErrorCode(error, 'FILE_ACCESS_DENIED')) throw error;
        await delay(pause);
      }
    }
    return authorize(file);
  };
}
