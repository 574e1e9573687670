import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { type Dispatcher, EnvHttpProxyAgent, request } from 'undici';
import { applicationProxyHeader } from '#shared/address-map.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { translate, type TextKey } from '#shared/locale/translate.ts';
import { type MessagesRequest, modelErrorSchema } from '#shared/model-api/messages.ts';
import { type Answer, type Call, languageOf } from '../core/call.ts';
import { concede, isGeneral } from './concessions.ts';
import { modelError } from './model-error.ts';
import type { ModelServer } from './model-server.ts';

type ServerAnswer = Pick<Dispatcher.ResponseData, 'statusCode' | 'headers'> & { body: Readable };

/** How a server wants to be asked, as its refusals have shown. */
interface Manners {
  wantsBearer: boolean;
  refusals: string[];
}

/** The application shows the user what this says. A 401 would send them to sign in again. */
const setupRequired = 428;
const explanations: Record<number, TextKey> = {
  401: 'modelServer.refused',
  403: 'modelServer.refused',
  404: 'modelServer.unknownModel',
};
/** The connection had been kept open and is gone; the next one may stand. */
const passingCodes = new Set(['ECONNRESET', 'EPIPE', 'UND_ERR_SOCKET']);
const requestHeaders = ['content-type', 'accept', 'anthropic-version', 'anthropic-beta'];
const connectionHeaders = new Set(['connection', 'keep-alive', 'transfer-encoding']);

/** Passes requests on to the user's own server, and its answers back as they come. */
export class ModelForwarder {
  readonly #environmentFile: string;
  readonly #manners = new Map<string, Manners>();
  /** By the proxy that the application uses. */
  readonly #connections = new Map<string | undefined, Dispatcher>();

  constructor({ environmentFile }: { environmentFile: string }) {
    this.#environmentFile = environmentFile;
  }

  async forward(server: ModelServer, call: Call): Promise<Answer | undefined> {
    const { url, model } = server;
    const { host } = URL.canParse(url) ? new URL(url) : {};
    const explain = (key: TextKey, reason = ''): Answer => {
      const values = { host: host ?? '', reason, file: this.#environmentFile };
      return modelError(setupRequired, translate(languageOf(call), key, values));
    };
    if (!host || !/^https?:/.test(url)) return explain('modelServer.noAddress');
    if (!model) return explain('modelServer.noName');
    try {
      const { statusCode, headers, body } = await this.#ask(server, call);
      const explanation = explanations[statusCode];
      if (explanation) return explain(explanation, reasonOf(await text(body)) || `${statusCode}`);
      const kept = Object.entries(headers).filter(([name]) => !connectionHeaders.has(name));
      call.response.writeHead(statusCode, Object.fromEntries(kept));
      await pipeline(body, call.response);
      return undefined;
    } catch (error) {
      if (call.signal.aborted || call.response.headersSent) throw error;
      const code = errorCode(error) ?? 'UNKNOWN';
      return passingCodes.has(code)
        ? modelError(502, code)
        : explain('modelServer.unreachable', code);
    }
  }

  /** Asks in another way for as long as the refusals of the server say in which. */
  async #ask(server: ModelServer, call: Call): Promise<ServerAnswer> {
    const id = JSON.stringify(server);
    const manners = this.#manners.get(id) ?? { wantsBearer: false, refusals: [] };
    this.#manners.set(id, manners);
    const named = { ...(parseJson(call.body.toString()) as MessagesRequest), model: server.model };
    let asked = manners.refusals.reduce(concede, named);
    for (;;) {
      let answer = await this.#send(server, asked, manners, call);
      if (answer.statusCode === 401) {
        const refusal = await text(answer.body);
        const other = { ...manners, wantsBearer: !manners.wantsBearer };
        const second = await this.#send(server, asked, other, call);
        if (second.statusCode === 401 || second.statusCode === 403) {
          await second.body.dump();
          return { ...answer, body: Readable.from([refusal]) };
        }
        answer = second;
        manners.wantsBearer = other.wantsBearer;
      }
      if (answer.statusCode !== 400) return answer;
      const refusal = await text(answer.body);
      const next = concede(asked, refusal);
      if (next === asked) return { ...answer, body: Readable.from([refusal]) };
      if (isGeneral(refusal)) manners.refusals.push(refusal);
      asked = next;
    }
  }

  #connectionsBy(proxy: string | undefined): Dispatcher {
    const connections = this.#connections.get(proxy) ?? openConnections(proxy);
    this.#connections.set(proxy, connections);
    return connections;
  }

  #send(
    { url, key }: ModelServer,
    asked: MessagesRequest,
    { wantsBearer }: Manners,
    { headers, signal }: Call,
  ): Promise<Dispatcher.ResponseData> {
    return request(`${url}/v1/messages`, {
      method: 'POST',
      headers: {
        ...Object.fromEntries(requestHeaders.map((name) => [name, headers[name]])),
        ...(wantsBearer ? { authorization: `Bearer ${key}` } : { 'x-api-key': key }),
      },
      body: JSON.stringify(asked),
      signal,
      dispatcher: this.#connectionsBy(headers[applicationProxyHeader]?.toString()),
      // How long to wait for a slow model is for the application to say.
      headersTimeout: 0,
      bodyTimeout: 0,
    });
  }
}

function openConnections(proxy: string | undefined): Dispatcher {
  return new EnvHttpProxyAgent({
    httpProxy: proxy,
    httpsProxy: proxy,
    // A model server on this computer is never behind the proxy.
    noProxy: `localhost,127.0.0.1,::1,${process.env.no_proxy ?? process.env.NO_PROXY ?? ''}`,
  });
}

function reasonOf(body: string): string {
  return modelErrorSchema.safeParse(parseJson(body)).data?.error.message ?? '';
}
