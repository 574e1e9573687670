import type { FileHandle } from 'node:fs/promises';
import type { UploadSession } from '@microsoft/microsoft-graph-types';
import { assertUnmoved, openJudgedPath } from '#platform/system/judged-path.ts';
import { errorMessage } from '#shared/errors.ts';
import type { GraphClient } from '../graph/graph-client.ts';
import { readGraphError } from '../graph/graph-error.ts';

const partUnit = 320 * 1024;
/** The largest parts that each service takes or recommends. They must be multiples of 320 KiB. */
export const mailPartSize = 12 * partUnit;
export const drivePartSize = 32 * partUnit;
const maxInterruptions = 3;

/**
 * Sends a file in parts and returns the created item, if the service names it. Continues where it stopped after an
 * interrupted connection, and withdraws the upload if it fails for good.
 */
export async function uploadInParts<Item>(
  graph: GraphClient,
  { uploadUrl }: UploadSession,
  { localPath, partSize }: { localPath: string; partSize: number },
): Promise<Item | undefined> {
  if (!uploadUrl) throw new Error('Microsoft 365 named no address for the upload');
  const file = await openJudgedPath(await assertUnmoved(localPath));
  try {
    const { size } = await file.stat();
    return await sendParts<Item>(graph, { uploadUrl, file, size, partSize });
  } catch (error) {
    await graph
      .forCleanUp()
      .sendWithoutToken(uploadUrl, { method: 'DELETE' })
      .catch(() => {});
    throw error;
  } finally {
    await file.close();
  }
}

interface FileUpload {
  uploadUrl: string;
  file: FileHandle;
  size: number;
  partSize: number;
}

async function sendParts<Item>(
  graph: GraphClient,
  { uploadUrl, file, size, partSize }: FileUpload,
): Promise<Item | undefined> {
  let start = 0;
  let interruptions = 0;
  while (start < size) {
    const part = Buffer.alloc(Math.min(partSize, size - start));
    const { bytesRead } = await file.read(part, 0, part.length, start);
    if (bytesRead < part.length) throw new Error('The file has changed during the upload');
    const range = `bytes ${start}-${start + part.length - 1}/${size}`;
    let response: Response;
    try {
      response = await graph.sendWithoutToken(uploadUrl, {
        method: 'PUT',
        body: part,
        headers: { 'Content-Range': range, 'Content-Type': 'application/octet-stream' },
        isTransfer: true,
      });
    } catch (error) {
      if (graph.signal.aborted || ++interruptions > maxInterruptions) throw error;
      start = await readNextStart(graph, uploadUrl, errorMessage(error));
      continue;
    }
    // The part had arrived before, and only the answer was lost.
    if (response.status === 416 && ++interruptions <= maxInterruptions) {
      await response.body?.cancel();
      start = await readNextStart(graph, uploadUrl, 'the service refused a part');
      continue;
    }
    if (!response.ok) throw await readGraphError(response);
    const text = await response.text();
    const answer = (text ? JSON.parse(text) : undefined) as (Item & UploadSession) | undefined;
    if (response.status !== 202 && start + part.length >= size) return answer;
    start = readStart(answer) ?? start + part.length;
    graph.reportProgress(start);
  }
  return undefined;
}

async function readNextStart(graph: GraphClient, uploadUrl: string, reason: string) {
  const response = await graph.sendWithoutToken(uploadUrl, {});
  if (!response.ok) throw new Error(`The upload was interrupted: ${reason}`);
  return readStart((await response.json()) as UploadSession) ?? 0;
}

/** The service names the ranges that it still needs, such as "12345-". */
function readStart(session: UploadSession | undefined): number | undefined {
  const [range] = session?.nextExpectedRanges ?? [];
  return range === undefined ? undefined : Number.parseInt(range, 10);
}
