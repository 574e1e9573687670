import { createServiceClient, type ServiceClientOptions } from '#main/auth/api/service-client.ts';
import {
  type CreateSession,
  type PromptReceipt,
  promptReceiptSchema,
  SESSIONS_PATH,
} from '#shared/cloud-sessions/protocol.ts';

interface WriteOptions {
  /** A repeat with the same key gets the first answer and has no further effect. */
  key: string;
  signal?: AbortSignal;
}

/** Starts and continues sessions. */
export interface SessionWriter {
  create(request: CreateSession, options: WriteOptions): Promise<PromptReceipt>;
  prompt(
    sessionId: string,
    request: Pick<CreateSession, 'prompt'>,
    options: WriteOptions,
  ): Promise<PromptReceipt>;
}

/** Creates a writer for the signed-in identity. `assertCurrent` throws once another one has taken its place. */
export function createSessionWriter({
  assertCurrent,
  ...options
}: Pick<ServiceClientOptions, 'baseUrl' | 'createSession'> & {
  assertCurrent: () => void;
}): SessionWriter {
  const client = createServiceClient(options);
  const post = (path: string, json: object, { key, signal }: WriteOptions) =>
    client.call(
      { method: 'POST', path, json, headers: { 'Idempotency-Key': key }, signal, assertCurrent },
      promptReceiptSchema,
    );
  return {
    create: (request, write) => post(SESSIONS_PATH, request, write),
    prompt: (sessionId, { prompt }, write) =>
      post(`${SESSIONS_PATH}/${encodeURIComponent(sessionId)}/prompts`, { prompt }, write),
  };
}
