import path from 'node:path';
import { tambloOrigins } from '#shared/profile/origins.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  commitUpload,
  type DriveSession,
  getUploadSignature,
  initializeUpload,
  queryConversationSpace,
  queryUnionId,
  uploadPart,
} from './drive-steps.ts';

interface DriveUpload extends DriveSession {
  filePath: string;
  /** Defaults to the file's own name. */
  fileName?: string;
  userId: string;
  openConversationId: string;
  /** Separates the ids of different applications in the cache. */
  cacheScope?: string;
  log: CategoryLogger;
}

export interface DriveFile {
  spaceId: string;
  dentryId: string;
  dentryUuid: string;
  /** Opens the file in the platform's documents site. */
  url: string;
}

/** Keeps ids that do not change, so that the next file needs two requests less. */
class IdCache {
  readonly #ids = new Map<string, string>();

  async get(key: readonly string[], query: () => Promise<string>): Promise<string> {
    const name = JSON.stringify(key);
    const known = this.#ids.get(name);
    if (known !== undefined) return known;
    const id = await query();
    if (this.#ids.size >= maxCachedIds) this.#ids.clear();
    this.#ids.set(name, id);
    return id;
  }
}

const maxCachedIds = 1000;
const unionIds = new IdCache();
const conversationSpaces = new IdCache();

/** Places a file in the Drive of a conversation. Throws with the step that failed. */
export async function uploadFileToConversationDrive(upload: DriveUpload): Promise<DriveFile> {
  const { filePath, fileName, userId, openConversationId, cacheScope = '', log } = upload;
  const name = path.basename(fileName || filePath);
  const unionId = await unionIds.get([cacheScope, userId], () => queryUnionId(upload, userId));
  const spaceId = await conversationSpaces.get([cacheScope, openConversationId], () =>
    queryConversationSpace(upload, unionId, openConversationId),
  );
  const uploadKey = await initializeUpload(upload, unionId, { spaceId, name });
  await uploadPart(upload, await getUploadSignature(upload, unionId, uploadKey), filePath);
  const file = await commitUpload(upload, unionId, { spaceId, name, uploadKey });
  const { dentryId } = file;
  log.info('Tamblo conversation Drive file uploaded', { fileName: name, spaceId, dentryId });
  const url = `${tambloOrigins.docs}/i/nodes/${encodeURIComponent(file.dentryUuid)}`;
  return { spaceId, ...file, url };
}
