import path from 'node:path';
import type { DriveItem } from '@microsoft/microsoft-graph-types';
import type { GraphClient } from '../graph/graph-client.ts';
import { GraphError } from '../graph/graph-error.ts';
import { buildDriveUploadPath, type DriveUploadTarget } from './drive-paths.ts';

type Send = (target: DriveUploadTarget) => Promise<DriveItem | undefined>;

interface UploadOptions {
  size: number;
  /** Whether the whole file may be sent again after a failure of the service. */
  isRepeatable: boolean;
}

const pausesMs = [1000, 3000];

/**
 * Uploads a file by `send`, so that it is there once, whatever happens to the answers. A new name for "rename" is chosen
 * here, because the service would store a repeated file under one more name.
 */
export async function uploadOnce(
  graph: GraphClient,
  target: DriveUploadTarget,
  options: UploadOptions,
  send: Send,
): Promise<DriveItem | undefined> {
  const isRenamed = target.conflictBehavior === 'rename';
  const { name, ext } = path.parse(target.fileName || path.basename(target.localPath));
  for (let copy = 0; ; copy++) {
    const fileName = copy === 0 ? name + ext : `${name} ${copy}${ext}`;
    const conflictBehavior = isRenamed ? 'fail' : target.conflictBehavior;
    const place = { ...target, fileName, conflictBehavior };
    const present = await findItem(graph, place);
    if (present && isRenamed) continue;
    try {
      return await sendUntilStored(graph, place, { ...options, present }, send);
    } catch (error) {
      // Somebody else may have taken the name in the meantime.
      if (!isRenamed || statusOf(error) !== 409 || !(await findItem(graph, place))) throw error;
    }
  }
}

/** Looks for the file after each failure, because only the answer may have been lost. */
async function sendUntilStored(
  graph: GraphClient,
  place: DriveUploadTarget,
  { size, isRepeatable, present }: UploadOptions & { present: DriveItem | undefined },
  send: Send,
): Promise<DriveItem | undefined> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await send(place);
    } catch (error) {
      const status = statusOf(error);
      const hasFailed = status !== undefined && status >= 500;
      // The address of a finished upload session is no longer found. A repeated file may meet its first copy.
      const mayBeStored =
        hasFailed || status === undefined || status === 404 || (status === 409 && attempt > 0);
      if (graph.signal.aborted || !mayBeStored) throw error;
      const pauseMs = pausesMs[attempt];
      await graph.pause(pauseMs ?? 0);
      const stored = await findItem(graph, place).catch(() => undefined);
      // SharePoint adds its own properties to Office documents.
      const isComplete = stored?.size != null && stored.size >= size;
      if (isComplete && stored.cTag !== present?.cTag) return stored;
      if (!isRepeatable || !hasFailed || pauseMs === undefined) throw error;
    }
  }
}

function statusOf(error: unknown): number | undefined {
  return error instanceof GraphError ? error.status : undefined;
}

async function findItem(
  graph: GraphClient,
  { conflictBehavior: _conflict, ...place }: DriveUploadTarget,
): Promise<DriveItem | undefined> {
  try {
    return await graph.get<DriveItem>(buildDriveUploadPath(place).replace(/\/content$/, ''));
  } catch (error) {
    if (statusOf(error) === 404) return undefined;
    throw error;
  }
}
