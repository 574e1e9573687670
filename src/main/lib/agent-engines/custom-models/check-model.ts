import { isLoopbackHost } from '#shared/loopback-host.ts';
import type { ModelApiFormat } from '#shared/model-api/model-api-format.ts';
import {
  contextWindowRange,
  type CustomModelInput,
  type ModelValidationFailure,
} from '#shared/models/custom-models.ts';
import { readLoadedContextWindow } from './local-servers.ts';
import { fetchServerModels, type ServerAccess, tryModel } from './server-checks.ts';

type CheckedModel = Pick<CustomModelInput, 'format' | 'contextWindow' | 'isVl' | 'isReasoning'>;

/** Most servers speak the first, and the last is seldom complete. */
const formats: ModelApiFormat[] = ['openai', 'anthropic', 'openai_responses'];

/** A red square. Some servers reject smaller pictures. */
const picture = {
  type: 'image' as const,
  source: {
    type: 'base64' as const,
    media_type: 'image/png',
    data: 'iVBORw0KGgoAAAANSUhEUgAAACAAAAAgCAMAAABEpIrGAAAAA1BMVEX/AAAZ4gk3AAAACXBIWXMAAAPoAAAD6AG1e1JrAAAAEklEQVQ4y2NgGAWjYBSMAuwAAAQgAAFWu83mAAAAAElFTkSuQmCC',
  },
};

/** Tries the model. Returns its settings, which are completed if the input asks for it, or why it cannot be used. */
export async function checkModel(
  server: ServerAccess,
  input: CustomModelInput,
  signal?: AbortSignal,
): Promise<CheckedModel | ModelValidationFailure> {
  const trial = await tryModel(server, input, signal);
  const { failure } = trial;
  if (!failure) return input.detects ? detect(server, input, trial, signal) : input;
  if (!trial.mayNeedOtherFormat) return failure;
  for (const format of formats) {
    if (format === server.format) continue;
    const other = { ...server, format };
    const next = await tryModel(other, input, signal);
    if (next.failure) continue;
    return input.detects
      ? detect(other, input, next, signal)
      : { code: 'FORMAT_UNSUITABLE', detail: failure.detail, workingFormat: format };
  }
  return failure;
}

async function detect(
  server: ServerAccess & { format: ModelApiFormat },
  { model, contextWindow }: CustomModelInput,
  { hasReasoned = false }: { hasReasoned?: boolean },
  signal?: AbortSignal,
): Promise<CheckedModel> {
  const { format, url } = server;
  const listed = (await fetchServerModels(server, signal)).find(({ id }) => id === model);
  const loaded = isLoopbackHost(new URL(url).hostname)
    ? await readLoadedContextWindow(server, model, signal)
    : undefined;
  const isVl =
    listed?.readsImages ??
    (await tryModel(server, { model, contextWindow }, signal, picture)).failure === undefined;
  const stated = loaded ?? listed?.contextWindow ?? contextWindow;
  return {
    format,
    isVl,
    isReasoning: hasReasoned,
    contextWindow: Math.min(Math.max(stated, contextWindowRange.min), contextWindowRange.max),
  };
}
