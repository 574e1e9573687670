import * as z from 'zod';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getAccessToken } from '../api/access-tokens.ts';
import { defaultTambloEndpoints } from '../api/endpoints.ts';
import { jsonRequest } from '../api/json-request.ts';
import { fetchTambloNormally, type TambloRequest } from '../api/requests.ts';
import type { TambloChannelConfig } from '../channel-config.ts';
import { saveMediaToLocal } from '../../framework/media/save-media.ts';
import { isPlatformAddress } from '../runtime/reply-context.ts';

interface Options {
  config: TambloChannelConfig;
  /** The channel's media directory. */
  directory: string;
  /** Ends the download, because the channel stops. */
  signal: AbortSignal;
  log: CategoryLogger;
  request: TambloRequest;
}

const maxFileBytes = 100 * 1024 * 1024;
const downloadTimeoutMs = 2 * 60_000;
const answerSchema = z.object({ downloadUrl: z.string() });

/** Downloads a file that somebody sent to the robot. Returns its path, or an empty text if that fails. */
export async function downloadMessageFile(
  downloadCode: string,
  fileName: string | undefined,
  options: Options,
): Promise<string> {
  const { config, log, request } = options;
  const { clientId, clientSecret, endpoints, robotCode = clientId } = config;
  try {
    const accessToken = await getAccessToken(clientId, clientSecret, log, endpoints);
    const response = await request(
      `${defaultTambloEndpoints.apiBaseUrl}/v1.0/robot/messageFiles/download`,
      jsonRequest({ downloadCode, robotCode }, { accessToken }),
    );
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    const { downloadUrl } = answerSchema.parse(await response.json());
    return (await downloadImageUrl(downloadUrl, options, fileName))?.path ?? '';
  } catch (error) {
    log.warn('Failed to find a file of a Tamblo message', { error: errorMessage(error) });
    return '';
  }
}

/** Downloads a file of the platform into the channel's media directory. Returns null if that fails. */
export async function downloadImageUrl(
  address: string,
  { config, directory, signal, log }: Omit<Options, 'request'>,
  fileName?: string,
): Promise<{ path: string; mimeType: string } | null> {
  if (!isPlatformAddress(address, config.endpoints)) {
    log.warn('Refused to download from outside the platform', { host: URL.parse(address)?.host });
    return null;
  }
  try {
    const response = await fetchTambloNormally(address, {
      // A redirect could lead to a private address.
      redirect: 'error',
      signal: AbortSignal.any([signal, AbortSignal.timeout(downloadTimeoutMs)]),
    });
    if (!response.ok) {
      log.warn('Image URL download failed', { status: response.status });
      return null;
    }
    const mimeType = response.headers.get('content-type')?.split(';')[0] ?? 'image/jpeg';
    const bytes = await readBoundedBody(response, maxFileBytes);
    return { path: await saveMediaToLocal(directory, bytes, { fileName, mimeType }), mimeType };
  } catch (error) {
    log.warn('Image URL download error', { error: errorMessage(error) });
    return null;
  }
}
