import path from 'node:path';
import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import type { ChannelMediaType } from '#shared/im-channels/channels.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { readDeliverableFile } from '../../framework/media/deliverable-files.ts';

export type GatewayMediaType = 'image' | 'voice' | 'video' | 'file';

export interface GatewayMediaMessage {
  wecomAccountId: string;
  toUser: string;
  msgType: GatewayMediaType;
  mediaId: string;
  /** The customer-service account. */
  openKfId: string;
}

/** What the operations on one gateway share. */
export interface GatewayContext {
  url: string;
  /** A secret. */
  token: string;
  /** Tells the gateway which installation calls. */
  machineId: string;
  fetch: typeof globalThis.fetch;
  /** Returns the resolved path. Throws if the file must not leave this computer. */
  assertDeliverable: (file: string) => Promise<string>;
  log: CategoryLogger;
}

export interface WecomGatewayClient {
  sendMedia: (message: GatewayMediaMessage) => Promise<{ ok: boolean; error?: string }>;
}

const requestTimeoutMs = 30_000;
const answerSchema = z.object({
  ok: z.boolean(),
  error: z.string().optional(),
  mediaId: z.string().optional(),
});

export function createGatewayClient(context: GatewayContext): WecomGatewayClient {
  return {
    async sendMedia(message) {
      const headers = { 'content-type': 'application/json' };
      try {
        return await callGateway(context, 'messages', { headers, body: JSON.stringify(message) });
      } catch (error) {
        return { ok: false, error: errorMessage(error) };
      }
    },
  };
}

/** Returns the id by which messages refer to the file, or undefined if it cannot be uploaded. */
export async function uploadMediaToGateway(
  file: string,
  msgType: GatewayMediaType,
  accountId: string,
  context: GatewayContext,
  openKfId: string,
): Promise<string | undefined> {
  try {
    const content = await readDeliverableFile(await context.assertDeliverable(file));
    const body = new FormData();
    body.set('wecomAccountId', accountId);
    body.set('openKfId', openKfId);
    body.set('msgType', msgType);
    body.set('media', new Blob([content]), path.basename(file));
    const { ok, error, mediaId } = await callGateway(context, 'media', { body });
    if (ok && mediaId) return mediaId;
    context.log.warn('The gateway refused a file', { msgType, error });
  } catch (error) {
    context.log.warn('Failed to upload a file to the gateway', { error: errorMessage(error) });
  }
  return undefined;
}

export function toGatewayMediaType(type: ChannelMediaType): GatewayMediaType {
  return type === 'audio' ? 'voice' : type;
}

async function callGateway(
  { url, token, machineId, fetch }: GatewayContext,
  endpoint: string,
  request: { headers?: Record<string, string>; body: string | FormData },
): Promise<z.infer<typeof answerSchema>> {
  const address = new URL(endpoint, url.endsWith('/') ? url : `${url}/`);
  const response = await fetch(address, {
    method: 'POST',
    headers: { ...request.headers, authorization: `Bearer ${token}`, 'x-machine-id': machineId },
    body: request.body,
    signal: AbortSignal.timeout(requestTimeoutMs),
  });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  return answerSchema.parse(await response.json());
}
