import type * as SessionFiles from '#platform/agent-sdk/session/session-files.ts';
import type { TranscriptEntry } from '#platform/agent-sdk/session/transcript-format.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { SdkTranscriptEntry } from './transcript-entry.ts';

type TranscriptReader = Pick<typeof SessionFiles, 'readSession'>;

export interface TranscriptReadOptions {
  limit?: number;
  offset?: number;
  includeSystemMessages?: boolean;
}

/** Reads the messages of an SDK session. If it is not found under `dir`, it is looked up in all directories. */
export async function readSdkTranscriptMessages(
  sdk: TranscriptReader,
  sessionId: string,
  { dir, limit, offset = 0, includeSystemMessages }: TranscriptReadOptions & { dir?: string },
): Promise<SdkTranscriptEntry[]> {
  const entries = await readEntries(sdk, sessionId, dir);
  return entries
    .filter(({ type }) => includeSystemMessages || type !== 'system')
    .slice(offset, limit === undefined ? undefined : offset + limit)
    .map(toTranscriptMessage);
}

async function readEntries(
  sdk: TranscriptReader,
  sessionId: string,
  dir: string | undefined,
): Promise<TranscriptEntry[]> {
  if (dir === undefined) return sdk.readSession(sessionId);
  try {
    return await sdk.readSession(sessionId, { dir });
  } catch (error) {
    const isNotFound =
      errorMessage(error) === `Session ${sessionId} not found` && !errorCode(error);
    if (!isNotFound) throw error;
    // The working directory may have been moved or renamed.
    return sdk.readSession(sessionId);
  }
}

/** A system entry only marks an event, such as a compaction, and has no content. */
function toTranscriptMessage(entry: TranscriptEntry): SdkTranscriptEntry {
  return entry.type === 'system' ? { ...entry, message: { role: 'system', content: [] } } : entry;
}
