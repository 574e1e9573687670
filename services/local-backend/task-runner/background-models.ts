import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { type Dispatcher, request as send } from 'undici';
import * as z from 'zod';
import { type BackgroundModel, backgroundModelSchema } from '#shared/background-tasks.ts';
import { errorCode } from '#shared/errors.ts';
import { modelApiFormats, modelApiUrl } from '#shared/model-api/model-api-format.ts';
import { Connections } from '../core/connections.ts';
import { readBody } from '../core/router.ts';
import { StateFile } from '../core/state-file.ts';

const maxRequestBytes = 64 * 1024 * 1024;
const passedHeaders = ['content-type', 'accept', 'anthropic-version', 'anthropic-beta'];

/** With others, an agent could lead its request, and the key that is added to it, to another place. */
export function selectModelHeaders({ headers }: IncomingMessage): IncomingHttpHeaders {
  return Object.fromEntries(passedHeaders.map((name) => [name, headers[name]]));
}

/** Keeps the models of each identity's background tasks with their keys, and leads the tasks' requests to them. */
export class BackgroundModels {
  readonly #models: StateFile<Record<string, BackgroundModel[]>>;
  readonly #connections = new Connections();

  constructor(folder: string) {
    this.#models = new StateFile({
      file: path.join(folder, 'background-models.json'),
      schema: z.record(z.string(), z.array(backgroundModelSchema)),
      initial: () => ({}),
    });
  }

  list(identityId: string): readonly BackgroundModel[] {
    return this.#models.read()[identityId] ?? [];
  }

  /** Adds the model, or replaces the one with the same key. */
  save(identityId: string, model: BackgroundModel): void {
    this.#change(identityId, (models) =>
      models.some(({ key }) => key === model.key)
        ? models.map((known) => (known.key === model.key ? model : known))
        : [...models, model],
    );
  }

  /** Removes the model and its API key. */
  remove(identityId: string, key: string): void {
    this.#change(identityId, (models) => models.filter((model) => model.key !== key));
  }

  #change(
    identityId: string,
    change: (models: readonly BackgroundModel[]) => BackgroundModel[],
  ): void {
    this.#models.update((state) => ({ ...state, [identityId]: change(state[identityId] ?? []) }));
  }

  /** Adds the key to a request, which must be one for an answer of the model, and removes it from refusals. */
  async forward(
    { address, apiKey, format }: BackgroundModel,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const endpoint = modelApiFormats[format].path;
    if (request.method !== 'POST' || request.url !== `/v1/${endpoint}`) {
      response.writeHead(404).end();
      return;
    }
    const closed = new AbortController();
    response.once('close', () => closed.abort());
    const url = modelApiUrl(address, endpoint);
    const headers = selectModelHeaders(request);
    const bearer = apiKey ? { authorization: `Bearer ${apiKey}` } : {};
    try {
      const body = await readBody(request, maxRequestBytes);
      const ask = (credential: object): Promise<Dispatcher.ResponseData> =>
        send(url, {
          method: 'POST',
          headers: { ...headers, ...credential },
          body,
          signal: closed.signal,
          dispatcher: this.#connections.by({ headers: {} }, url),
        });
      let answer = await ask(format === 'anthropic' && apiKey ? { 'x-api-key': apiKey } : bearer);
      // Some Messages servers want a bearer token instead of "x-api-key".
      if (answer.statusCode === 401 && format === 'anthropic') {
        await answer.body.dump();
        answer = await ask(bearer);
      }
      const { statusCode, headers: received, body: content } = answer;
      const kept = {
        'content-type': received['content-type'],
        'retry-after': received['retry-after'],
      };
      const isRefusal = statusCode >= 400;
      const refusal = isRefusal ? withoutKey(await text(content), apiKey) : '';
      response.writeHead(
        statusCode,
        Object.fromEntries(Object.entries(kept).filter(([, value]) => value !== undefined)),
      );
      if (isRefusal) response.end(refusal);
      else await pipeline(content, response);
    } catch (error) {
      if (response.headersSent || closed.signal.aborted) {
        response.destroy();
        return;
      }
      const message = `The model's server cannot be reached (${errorCode(error) ?? 'UNKNOWN'}).`;
      response.writeHead(502, { 'content-type': 'application/json' });
      response.end(JSON.stringify({ type: 'error', error: { type: 'api_error', message } }));
    }
  }
}

/** Some servers repeat the key when they refuse it, and the agent must not learn it. */
function withoutKey(refusal: string, apiKey: string): string {
  return apiKey ? refusal.replaceAll(apiKey, '[API key]') : refusal;
}
