import * as z from 'zod';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { parseJson } from '#shared/json.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';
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
const maxListBytes = 16 * 1024 ** 2;
/** A longer list, or a longer name, would stop the window that offers them. It counts as none. */
const maxListedModels = 5000;
const maxNameLength = 500;
/** A server on this machine may have to load the model before it answers. */
const answerTimeoutMs = 120_000;

const tokens = z.int().positive().optional().catch(undefined);
const textList = z.array(z.string()).optional().catch(undefined);

/** Besides its name, many servers tell what a model can do, each in its own fields. */
const listedModelSchema = z.object({
  id: z.string().max(maxNameLength),
  context_length: tokens,
  context_window: tokens,
  max_context_length: tokens,
  max_model_len: tokens,
  architecture: z.object({ input_modalities: textList }).optional().catch(undefined),
  capabilities: z.object({ vision: z.boolean().optional() }).optional().catch(undefined),
});
const modelListSchema = z.object({ data: z.array(listedModelSchema).max(maxListedModels) });

/** What a server says about one of its models. */
export interface ListedModel {
  id: string;
  contextWindow?: number;
  readsImages?: boolean;
}

/** Adds a missing scheme. Returns undefined unless the result is a web address without credentials. */
export function normalizeServerAddress(address: string): string | undefined {
  const text = completeWebAddress(address);
  if (!URL.canParse(text)) return undefined;
  const { protocol, username, password } = new URL(text);
  // The address is stored and shown unencrypted, so it must not hold a password.
  if (!['http:', 'https:'].includes(protocol) || username || password) return undefined;
  return text;
}

/** Returns the server's models, or an empty list after any failure. */
export async function fetchServerModels(
  server: ServerAccess,
  signal?: AbortSignal,
  timeoutMs?: number,
): Promise<ListedModel[]> {
  const listed = await requestServerModels(server, signal, timeoutMs);
  return 'code' in listed ? [] : listed;
}

/** Returns the server's models, or why it gave none. A server that works but has no list gives an empty one. */
export async function requestServerModels(
  server: ServerAccess,
  signal?: AbortSignal,
  timeoutMs = listTimeoutMs,
): Promise<ListedModel[] | ModelValidationFailure> {
  const { url, format, apiKey, fetch } = server;
  const isMessages = format === 'anthropic';
  const headers = {
    ...(isMessages && { 'anthropic-version': '2023-06-01' }),
    ...(apiKey && (isMessages ? { 'x-api-key': apiKey } : { authorization: `Bearer ${apiKey}` })),
  };
  const ask = async (deadline: AbortSignal): Promise<ListedModel[] | ModelValidationFailure> => {
    // A redirect would carry the key to another host.
    const response = await fetch(modelApiUrl(url, 'models'), {
      headers,
      signal: deadline,
      redirect: 'manual',
    });
    const text = await readText(response);
    if (refusesKey(response.status, text)) return explainRefusedKey(server);
    if (response.status === 429 || response.status >= 500)
      return { code: 'VALIDATION_UNAVAILABLE' };
    if (response.ok && text.trimStart().startsWith('<')) return { code: 'ENDPOINT_UNREACHABLE' };
    const { data = [] } = modelListSchema.safeParse(parseJson(text)).data ?? {};
    const listed = new Map(data.map((model) => [model.id, toListedModel(model)]));
    return [...listed.values()].toSorted((a, b) => (a.id < b.id ? -1 : 1));
  };
  try {
    return await withDeadline(timeoutMs, ask, { signal });
  } catch {
    signal?.throwIfAborted();
    return { code: 'ENDPOINT_UNREACHABLE' };
  }
}

/** Reads the answer of a program that may be anything, because it only listens on a usual port. */
export async function readText(response: Response): Promise<string> {
  return new TextDecoder().decode(await readBoundedBody(response, maxListBytes));
}

/** Some servers answer a wrong key like any other bad request, and only their words tell. */
function refusesKey(status: number, words: string): boolean {
  return status === 401 || status === 403 || (status === 400 && /\bAPI key\b/i.test(words));
}

function explainRefusedKey({ apiKey }: ServerAccess, detail?: string): ModelValidationFailure {
  return { code: apiKey ? 'API_KEY_INVALID' : 'API_KEY_REQUIRED', detail };
}

function toListedModel(model: z.infer<typeof listedModelSchema>): ListedModel {
  const { id, architecture, capabilities } = model;
  return {
    id,
    contextWindow:
      model.context_length ??
      model.context_window ??
      model.max_context_length ??
      model.max_model_len,
    readsImages: capabilities?.vision ?? architecture?.input_modalities?.includes('image'),
  };
}

/** Tells how a test request went. */
export interface ModelTrial {
  failure?: ModelValidationFailure;
  /** The model may answer in another format. */
  mayNeedOtherFormat?: boolean;
  hasReasoned?: boolean;
}

/** Asks the model for a short answer, about a picture if there is one. */
export async function tryModel(
  server: ServerAccess,
  { model, contextWindow }: { model: string; contextWindow: number },
  signal?: AbortSignal,
  picture?: ContentBlock,
): Promise<ModelTrial> {
  const { callModel } = await import('#platform/agent-sdk/call-model.ts');
  const { url, format, apiKey, fetch } = server;
  const payload = { provider: format, api_key: apiKey, model, url };
  const ownKey = { payload, fetch, language: getLanguage() };
  const question = 'Reply with the word OK.';
  const ask = (deadline: AbortSignal) =>
    callModel({
      model: { id: model, format, ownKey, contextWindow, maxOutputTokens: 1024 },
      prompt: picture ? [picture, { type: 'text', text: question }] : question,
      requestLimits: { maxAttempts: 1 },
      signal: deadline,
    });
  try {
    const { content } = await withDeadline(answerTimeoutMs, ask, { signal, what: 'The answer' });
    return { hasReasoned: content.some(({ type }) => type === 'thinking') };
  } catch (error) {
    signal?.throwIfAborted();
    return explainFailure(error, server, model);
  }
}

/** The statuses for a request that the server does not understand. */
const formatStatuses = new Set([400, 404, 405, 415, 422]);

async function explainFailure(
  error: unknown,
  server: ServerAccess,
  model: string,
): Promise<ModelTrial> {
  const { ModelFailure, unreadableAnswer } =
    await import('#platform/agent-sdk/model/model-failure.ts');
  if (error instanceof DeadlineError) return { failure: { code: 'ENDPOINT_UNREACHABLE' } };
  if (!(error instanceof ModelFailure)) return { failure: { code: 'UNKNOWN' } };
  const { kind, reason: detail, source, isTransient } = error;
  const status = source.http_status ?? 0;
  if (source.type === unreadableAnswer) {
    return { failure: { code: 'VALIDATION_FAILED', detail }, mayNeedOtherFormat: true };
  }
  if (kind === 'network' || kind === 'timeout') {
    return { failure: { code: 'ENDPOINT_UNREACHABLE', detail } };
  }
  if (refusesKey(status, detail)) return { failure: explainRefusedKey(server, detail) };
  if (isTransient) return { failure: { code: 'VALIDATION_UNAVAILABLE', detail } };
  // A wrong model name and a wrong format give the same statuses. The server's list tells them apart.
  const mayNeedOtherFormat = formatStatuses.has(status);
  const offered = mayNeedOtherFormat ? await fetchServerModels(server) : [];
  const isUnknownModel = offered.length > 0 && !offered.some(({ id }) => id === model);
  return isUnknownModel
    ? { failure: { code: 'MODEL_INVALID', detail } }
    : { failure: { code: 'VALIDATION_FAILED', detail }, mayNeedOtherFormat };
}
