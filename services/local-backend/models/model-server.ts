import { pipeline } from 'node:stream/promises';
import { parseEnv } from 'node:util';
import type { Dispatcher } from 'undici';
import { errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { Answer, Call } from '../core/call.ts';
import { readFileIfThere } from '../core/private-file.ts';
import { catalogueModelId } from './model-catalogue.ts';
import { modelError } from './model-error.ts';

/** A server of the user's that speaks the Messages API. */
export interface ModelServer {
  url: string;
  key: string;
  /** What that server calls the model. */
  model: string;
}

export interface ModelSettings {
  /** The variables of the process, which win over those of the file. */
  environment: NodeJS.Dict<string>;
  /** Read for each request, so that an edit counts at once. */
  environmentFile: string;
}

export function readModelServer(settings: ModelSettings): ModelServer | undefined {
  const file = parseEnv(readFileIfThere(settings.environmentFile) ?? '');
  const variables = { ...file, ...settings.environment };
  const url = variables.NUVIKWORK_MODEL_URL?.trim();
  if (!url) return undefined;
  return {
    url: url.replace(/\/+$/, '').replace(/\/v1(\/messages)?$/, ''),
    key: variables.NUVIKWORK_MODEL_KEY?.trim() ?? '',
    model: variables.NUVIKWORK_MODEL_NAME?.trim() ?? '',
  };
}

const requestHeaders = [
  'content-type',
  'accept',
  'accept-encoding',
  'anthropic-version',
  'anthropic-beta',
];
const connectionHeaders = new Set(['connection', 'keep-alive', 'transfer-encoding']);

/** Passes requests on and answers back, byte for byte. */
export class ModelForwarder {
  #connections: Dispatcher | undefined;

  async forward(server: ModelServer, call: Call): Promise<Answer | undefined> {
    if (!/^https?:/.test(server.url) || !URL.canParse(server.url) || !server.model) {
      return modelError(
        400,
        'NUVIKWORK_MODEL_URL must be an https or http address, and NUVIKWORK_MODEL_NAME must name the model.',
      );
    }
    const { request, EnvHttpProxyAgent } = await import('undici');
    this.#connections ??= new EnvHttpProxyAgent({
      // A model server on this computer is never behind the proxy.
      noProxy: `localhost,127.0.0.1,::1,${process.env.no_proxy ?? process.env.NO_PROXY ?? ''}`,
    });
    const answer = await request(`${server.url}/v1/messages`, {
      method: 'POST',
      headers: {
        ...Object.fromEntries(requestHeaders.map((name) => [name, call.headers[name]])),
        'x-api-key': server.key,
      },
      body: nameModel(call.body, server.model),
      signal: call.signal,
      dispatcher: this.#connections,
      // How long to wait for a slow model is for the application to say.
      headersTimeout: 0,
      bodyTimeout: 0,
    }).catch((error: unknown) => {
      call.signal.throwIfAborted();
      return errorCode(error) ?? 'UNKNOWN';
    });
    if (typeof answer === 'string') {
      const { host } = new URL(server.url);
      return modelError(502, `The model server at ${host} does not answer (${answer}).`);
    }
    if (answer.statusCode === 401) {
      await answer.body.dump();
      // A 401 of ours would send the user to sign in again, which cannot help here.
      return modelError(403, 'The model server refused the key in NUVIKWORK_MODEL_KEY.');
    }
    const headers = Object.entries(answer.headers).filter(([name]) => !connectionHeaders.has(name));
    call.response.writeHead(answer.statusCode, Object.fromEntries(headers));
    await pipeline(answer.body, call.response);
    return undefined;
  }
}

/** Only the catalogue's own name for the model is replaced; any other body stays as it came. */
function nameModel(body: Buffer, model: string): Buffer | string {
  const request = parseJson(body.toString());
  if (!isRecord(request) || request.model !== catalogueModelId) return body;
  return JSON.stringify({ ...request, model });
}
