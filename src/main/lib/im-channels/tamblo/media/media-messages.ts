import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getAccessToken } from '../api/access-tokens.ts';
import { createTambloApiRequest, type TambloRequest } from '../api/requests.ts';
import type { CardTarget } from '../cards/card-requests.ts';
import type { TambloChannelConfig } from '../channel-config.ts';
import { postToWebhook, type TransportResult } from '../runtime/markdown-transports.ts';
import { type RobotMessage, sendRobotMessage } from '../runtime/proactive-messages.ts';

export interface SentFile {
  fileName: string;
  fileType?: string;
}

interface Transport {
  accessToken: string;
  log: CategoryLogger;
  request: TambloRequest;
}

/** The platform requires a duration, also for recordings of unknown length. */
const defaultDurationMs = 60_000;

/** Answers with an uploaded file through the webhook of a message. */
export function sendFileMessage(
  webhookUrl: string,
  { fileName, fileType = fileTypeOf(fileName) }: SentFile,
  mediaId: string,
  transport: Transport,
): Promise<TransportResult> {
  const message = { msgtype: 'file', file: { mediaId, fileName, fileType } };
  return post(webhookUrl, message, transport, 'Failed to send file message');
}

/** Answers with an uploaded recording through the webhook of a message. */
export function sendAudioMessage(
  webhookUrl: string,
  mediaId: string,
  durationMs: number | null,
  transport: Transport,
): Promise<TransportResult> {
  const message = { msgtype: 'voice', voice: { mediaId, duration: formatDuration(durationMs) } };
  return post(webhookUrl, message, transport, 'Failed to send audio message');
}

/** Shows an uploaded image to a user or group. Returns whether the platform took it. */
export function sendImageProactive(
  config: TambloChannelConfig,
  target: CardTarget,
  mediaReference: string,
  log: CategoryLogger,
  request?: TambloRequest,
): Promise<boolean> {
  const message = { msgKey: 'sampleImageMsg', msgParam: { photoURL: mediaReference } } as const;
  return sendMediaProactive(config, target, message, log, request);
}

export async function sendMediaProactive(
  config: TambloChannelConfig,
  target: CardTarget,
  message: RobotMessage,
  log: CategoryLogger,
  request: TambloRequest = createTambloApiRequest(config.endpoints),
): Promise<boolean> {
  const { clientId, clientSecret, endpoints, robotCode = clientId } = config;
  const kind = message.msgKey === 'sampleImageMsg' ? 'Image' : 'Media';
  try {
    const accessToken = await getAccessToken(clientId, clientSecret, log, endpoints);
    const response = await sendRobotMessage(target, message, { robotCode, accessToken, request });
    if (response.ok) {
      log.info(`${kind} message sent via proactive API`);
      return true;
    }
    const reason = (await response.text()).slice(0, 300);
    log.warn(`${kind} message send failed`, {
      status: response.status,
      reason,
      target: target.type,
    });
  } catch (error) {
    const failure = { error: errorMessage(error) };
    log.warn(`Failed to send ${kind.toLowerCase()} via proactive API`, failure);
  }
  return false;
}

export function formatDuration(durationMs: number | null): string {
  return String(durationMs && durationMs > 0 ? durationMs : defaultDurationMs);
}

export function fileTypeOf(fileName: string): string {
  return /\.(\w+)$/.exec(fileName)?.[1]?.toLowerCase() ?? 'file';
}

async function post(
  webhookUrl: string,
  message: Readonly<Record<string, unknown>>,
  { accessToken, log, request }: Transport,
  failure: string,
): Promise<TransportResult> {
  const result = await postToWebhook(webhookUrl, message, { send: request, accessToken });
  if (!result.ok) log.warn(failure, { error: result.error });
  return result;
}
