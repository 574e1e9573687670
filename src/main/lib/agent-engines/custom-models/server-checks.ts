import * as z from 'zod';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { type ModelApiFormat, modelApiUrl } from '#shared/model-api/model-api-format.ts';
import type { ModelValidationFailure } from '#shared/models/custom-models.ts';
import { completeWebAddress } from '#shared/web-address.ts';

export interface ServerAccess {
  url: string;
  format: ModelApiFormat;
  /** Empty for a server that needs no key. */
  apiKey: string;
  fetch: typeof globalThis.fetch;
}

const listTimeoutMs = 10_000;
/** A server on this machine may have to load the model before it answers. */
const answerTimeoutMs = 120_000;

const modelListSchema = z.object({ data: z.array(z.object({ id: z.string() })) });

/** Adds a missing scheme. Returns undefined unless the result is a web address without credentials. */
export function normalizeServerAddress(address: string): string | undefined {
  const text = completeWebAddress(address);
  if (!URL.canParse(text)) return undefined;
  const { protocol, username, password } = new URL(text);
  // The address is stored and shown unencrypted, so it must not hold a password.
  if (!['http:', 'https:'].includes(protocol) || username || password) return undefined;
  return text;
}

/** Returns the names of the server's models. Many servers have no list, so any failure gives an empty one. */
export async function fetchServerModels(server: ServerAccess): Promise<string[]> {
  const { url, format, apiKey, fetch } = server;
  const isMessages = format === 'anthropic';
  const headers = {
    ...(isMessages && { 'anthropic-version': '2023-06-01' }),
    ...(apiKey && (isMessages ? { 'x-api-key': apiKey } : { authorization: `Bearer ${apiKey}` })),
  };
  try {
    return await withDeadline(listTimeoutMs, async (signal) => {
      // A redirect would carry the key to another host.
      const response = await fetch(modelApiUrl(url, 'models'), {
        headers,
        signal,
        redirect: 'manual',
      });
      const { data } = modelListSchema.parse(await response.json());
      return [...new Set(data.map(({ id }) => id))].toSorted();
    });
  } catch {
    return [];
  }
}

/** Asks the model for a short answer. Returns why that failed, or undefined if it worked. */
export async function tryModel(
  server: ServerAccess,
  { model, contextWindow }: { model: string; contextWindow: number },
  signal?: AbortSignal,
): Promise<ModelValidationFailure | undefined> {
  const { callModel } = await import('#platform/agent-sdk/call-model.ts');
  const { url, format, apiKey, fetch } = server;
  const payload = { provider: format, api_key: apiKey, model, url };
  const ownKey = { payload, fetch, language: getLanguage() };
  const ask = (deadline: AbortSignal) =>
    callModel({
      model: { id: model, format, ownKey, contextWindow, maxOutputTokens: 1024 },
      prompt: 'Reply with the word OK.',
      requestLimits: { maxAttempts: 1 },
      signal: deadline,
    });
  try {
    await withDeadline(answerTimeoutMs, ask, { signal, what: 'The answer' });
    return undefined;
  } catch (error) {
    signal?.throwIfAborted();
    return explainFailure(error, server, model);
  }
}

async function explainFailure(
  error: unknown,
  server: ServerAccess,
  model: string,
): Promise<ModelValidationFailure> {
  const { ModelFailure } = await import('#platform/agent-sdk/model/model-failure.ts');
  if (error instanceof DeadlineError)
    return { code: 'ENDPOINT_UNREACHABLE', detail: error.message };
  if (!(error instanceof ModelFailure)) return { code: 'UNKNOWN' };
  const { kind, reason: detail, source, isTransient } = error;
  const status = source.http_status ?? 0;
  if (kind === 'network' || kind === 'timeout') return { code: 'ENDPOINT_UNREACHABLE', detail };
  if (status === 401 || status === 403) {
    return { code: server.apiKey ? 'API_KEY_INVALID' : 'API_KEY_REQUIRED', detail };
  }
  if (isTransient) return { code: 'VALIDATION_UNAVAILABLE', detail };
  // A wrong model name and a wrong format give the same statuses. The server's list tells them apart.
  const offered = [400, 404, 422].includes(status) ? await fetchServerModels(server) : [];
  const isUnknownModel = offered.length > 0 && !offered.includes(model);
  return { code: isUnknownModel ? 'MODEL_INVALID' : 'VALIDATION_FAILED', detail };
}
