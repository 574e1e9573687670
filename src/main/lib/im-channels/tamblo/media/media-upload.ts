import { stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { withDeliverableFile } from '../../framework/media/deliverable-files.ts';
import { defaultTambloEndpoints } from '../api/endpoints.ts';
import type { TambloRequest } from '../api/requests.ts';

export type UploadKind = 'image' | 'voice' | 'video' | 'file';

const MiB = 1024 * 1024;
/** The platform refuses larger files. */
export const maxUploadBytes: Readonly<Record<UploadKind, number>> = {
  image: 20 * MiB,
  voice: 2 * MiB,
  video: 20 * MiB,
  file: 20 * MiB,
};

const answerSchema = z.object({ errcode: z.literal(0), media_id: z.string().min(1) });

/** Uploads a file for use in messages and returns its reference, or undefined if the platform does not take it. */
export async function uploadMediaToTamblo(
  file: string,
  kind: UploadKind,
  oapiToken: string,
  log: CategoryLogger,
  request: TambloRequest,
): Promise<string | undefined> {
  const fileName = path.basename(file);
  try {
    const { size } = await stat(file);
    if (size === 0 || size > maxUploadBytes[kind]) {
      log.warn('File has no size that Tamblo accepts', { fileName, kind, size });
      return undefined;
    }
    const query = new URLSearchParams({ access_token: oapiToken, type: kind });
    const address = `${defaultTambloEndpoints.oapiBaseUrl}/media/upload?${query}`;
    const response = await withDeliverableFile(file, (content) => {
      const body = new FormData();
      body.append('media', content, fileName);
      return request(address, { method: 'POST', body });
    });
    const answer = answerSchema.safeParse(await response.json());
    if (response.ok && answer.success) return answer.data.media_id;
    log.warn('Tamblo refused a media upload', { fileName, kind, status: response.status });
  } catch (error) {
    log.warn('Failed to upload media to Tamblo', { fileName, kind, error: errorMessage(error) });
  }
  return undefined;
}
