import * as z from 'zod';
import { withDeadline } from '#shared/async/deadline.ts';
import { parseJson } from '#shared/json.ts';
import type { LocalModelServer } from '#shared/models/custom-models.ts';
import { fetchServerModels, readText, type ServerAccess } from './server-checks.ts';

/** The ports on which programs that run models usually listen. */
export const usualPorts = [11434, 1234, 8080, 8000, 1337, 5000, 5001, 4891];
const timeoutMs = 2000;

/** Finds the model servers on this computer by asking each port for its list of models. */
export async function findLocalServers(
  ports: readonly number[],
  fetch: typeof globalThis.fetch,
  signal?: AbortSignal,
): Promise<LocalModelServer[]> {
  const servers = ports.map(async (port) => {
    const address = `http://127.0.0.1:${port}/v1`;
    const server = { url: address, format: 'openai', apiKey: '', fetch } as const;
    const models = await fetchServerModels(server, signal, timeoutMs);
    return { address, models: models.map(({ id }) => id) };
  });
  return (await Promise.all(servers)).filter(({ models }) => models.length > 0);
}

const tokens = z.int().positive();

/** Where local servers tell how much context they have loaded a model with. Some cut longer requests silently. */
const loadedContexts = [
  {
    path: '/api/ps',
    schema: z
      .object({ models: z.array(z.object({ name: z.string(), context_length: tokens })) })
      .transform(({ models }) =>
        models.map(({ name: id, context_length: size }) => ({ id, size })),
      ),
  },
  {
    path: '/api/v0/models',
    schema: z
      .object({
        data: z.array(z.object({ id: z.string(), loaded_context_length: tokens.optional() })),
      })
      .transform(({ data }) => data.map(({ id, loaded_context_length: size }) => ({ id, size }))),
  },
  {
    path: '/props',
    schema: z
      .object({ default_generation_settings: z.object({ n_ctx: tokens }) })
      .transform(({ default_generation_settings: { n_ctx: size } }) => [{ id: undefined, size }]),
  },
];

/** Returns the context window with which a server on this computer has loaded the model, if it says so. */
export async function readLoadedContextWindow(
  { url, apiKey, fetch }: ServerAccess,
  model: string,
  signal?: AbortSignal,
): Promise<number | undefined> {
  const headers = apiKey ? { authorization: `Bearer ${apiKey}` } : undefined;
  const sizes = loadedContexts.map(({ path, schema }) => {
    const ask = async (deadline: AbortSignal): Promise<number | undefined> => {
      const response = await fetch(new URL(path, url), {
        headers,
        signal: deadline,
        redirect: 'manual',
      });
      const loaded = schema.parse(parseJson(await readText(response)));
      return loaded.find(({ id }) => id === undefined || id === model)?.size;
    };
    return withDeadline(timeoutMs, ask, { signal }).catch(() => undefined);
  });
  return (await Promise.all(sizes)).find((size) => size !== undefined);
}
