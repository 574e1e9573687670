import * as z from 'zod';
import { CodedError } from '#shared/errors.ts';
import { isPlainRecord } from '#shared/json.ts';
import type { SyncResponse } from '#shared/voice/asr-sdk-dev.ts';
import { MAX_SERVICE_MESSAGE_BYTES } from '#shared/voice/task-messages.ts';
import { acceptedSchema, openIdSchema } from '#shared/voice/voice-gateway.ts';

export type AsrDevSyncRequest =
  | { method: 'drain' }
  | { method: 'accepted'; deliveryId: string; accepted: boolean };

const maxHeaders = 64;

export function validateAsrDevOpenId(value: unknown): string {
  const { data } = openIdSchema.safeParse(value);
  if (data === undefined) throw new CodedError('ASR_DEV_INVALID_REQUEST');
  return data;
}

/** Throws "ASR_DEV_INVALID_REQUEST" unless the page's request has exactly the fields of its method. */
export function validateAsrDevSyncRequest(method: unknown, body: unknown): AsrDevSyncRequest {
  if (isPlainRecord(body)) {
    if (method === 'drain' && Reflect.ownKeys(body).length === 0) return { method };
    const { data } = acceptedSchema.safeParse(body);
    if (method === 'accepted' && data) return { method, ...data };
  }
  throw new CodedError('ASR_DEV_INVALID_REQUEST');
}

const responseSchema = z.object({
  status: z.int().min(100).max(599),
  payload: z
    .instanceof(Uint8Array)
    .refine((payload) => payload.length <= MAX_SERVICE_MESSAGE_BYTES)
    .transform((payload) => Uint8Array.from(payload)),
  headers: z
    .record(z.string(), z.string().max(4096))
    .refine((headers) => Object.keys(headers).length <= maxHeaders),
});

/** Returns a copy of the service's answer. Throws "SYNC_INVALID_RESPONSE" if it is malformed or too large. */
export function normalize(response: unknown): SyncResponse {
  const { data } = responseSchema.safeParse(response);
  if (!data) throw new CodedError('SYNC_INVALID_RESPONSE');
  return data;
}
