import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { type Dispatcher, request } from 'undici';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { translate } from '#shared/locale/translate.ts';
import type { MessagesRequest } from '#shared/model-api/messages.ts';
import { readErrorMessage } from '#shared/model-api/server-errors.ts';
import { type Reply, type Call, languageOf } from '../core/call.ts';
import { Connections } from '../core/connections.ts';
import { concede, isGeneral } from '#shared/model-api/concessions.ts';
import { modelError } from './model-error.ts';
import type { ModelServer } from './model-server.ts';

type ServerAnswer = Pick<Dispatcher.ResponseData, 'statusCode' | 'headers'> & { body: Readable };

/** Records how a server wants to be asked, as learned from its rejections. */
interface ServerQuirks {
  wantsBearer: boolean;
  refusals: string[];
}

/** The application shows the message of a 428 to the user. A 401 would make them sign in again. */
const setupRequired = 428;
type SetupProblem =
  | 'noAddress'
  | 'noName'
  | 'badContextWindow'
  | 'refused'
  | 'unknownModel'
  | 'unreachable';
const explanations: Record<number, SetupProblem> = {
  401: 'refused',
  403: 'refused',
  404: 'unknownModel',
  405: 'unknownModel',
};
/** These codes mean that a kept-alive connection was closed, so a retry may succeed. */
const transientCodes = new Set(['ECONNRESET', 'EPIPE', 'UND_ERR_SOCKET']);
const requestHeaders = ['content-type', 'accept', 'anthropic-version', 'anthropic-beta'];
const connectionHeaders = new Set(['connection', 'keep-alive', 'transfer-encoding']);

/** Returns the status with which a proxy has refused to connect. The error names it only in its message. */
function refusalOfProxy(error: unknown): string | undefined {
  const [, status] = /^Proxy response \((\d+)\)/.exec(errorMessage(error)) ?? [];
  return status && `proxy: ${status}`;
}

/** Forwards requests to the user's own server and streams its responses back. */
export class ModelForwarder {
  readonly #environmentFile: string;
  readonly #quirks = new Map<string, ServerQuirks>();
  readonly #connections = new Connections();

  constructor({ environmentFile }: { environmentFile: string }) {
    this.#environmentFile = environmentFile;
  }

  async forward(server: ModelServer, call: Call): Promise<Reply | undefined> {
    const { url, model } = server;
    const { host } = URL.canParse(url) ? new URL(url) : {};
    const explain = (problem: SetupProblem, reason = ''): Reply => {
      const values = { host: host ?? '', reason, file: this.#environmentFile };
      return modelError(
        setupRequired,
        translate(languageOf(call), `modelServer.${problem}`, values),
      );
    };
    if (!host || !/^https?:/.test(url)) return explain('noAddress');
    if (!model) return explain('noName');
    if (server.contextWindow === undefined) return explain('badContextWindow');
    try {
      const { statusCode, headers, body } = await this.#ask(server, call);
      const explanation = explanations[statusCode];
      if (explanation)
        return explain(explanation, readErrorMessage(await text(body)) || `${statusCode}`);
      const kept = Object.entries(headers).filter(([name]) => !connectionHeaders.has(name));
      call.response.writeHead(statusCode, Object.fromEntries(kept));
      await pipeline(body, call.response);
      return undefined;
    } catch (error) {
      if (call.signal.aborted || call.response.headersSent) throw error;
      const code = errorCode(error) ?? 'UNKNOWN';
      return transientCodes.has(code)
        ? modelError(502, code)
        : explain('unreachable', refusalOfProxy(error) ?? code);
    }
  }

  /** Sends the request, and retries with an adapted one for as long as the rejections say what to change. */
  async #ask(server: ModelServer, call: Call): Promise<ServerAnswer> {
    const id = JSON.stringify(server);
    const quirks = this.#quirks.get(id) ?? { wantsBearer: false, refusals: [] };
    this.#quirks.set(id, quirks);
    const named = { ...(parseJson(call.body.toString()) as MessagesRequest), model: server.model };
    let asked = quirks.refusals.reduce(concede, named);
    for (;;) {
      let answer = await this.#send(server, asked, quirks, call);
      if (answer.statusCode === 401) {
        const refusal = await text(answer.body);
        const other = { ...quirks, wantsBearer: !quirks.wantsBearer };
        const second = await this.#send(server, asked, other, call);
        if (second.statusCode === 401 || second.statusCode === 403) {
          await second.body.dump();
          return { ...answer, body: Readable.from([refusal]) };
        }
        answer = second;
        quirks.wantsBearer = other.wantsBearer;
      }
      if (answer.statusCode !== 400) return answer;
      const refusal = await text(answer.body);
      const reason = readErrorMessage(refusal);
      const next = concede(asked, reason);
      if (next === asked) return { ...answer, body: Readable.from([refusal]) };
      if (isGeneral(reason)) quirks.refusals.push(reason);
      asked = next;
    }
  }

  #send(
    { url, key }: ModelServer,
    asked: MessagesRequest,
    { wantsBearer }: ServerQuirks,
    call: Call,
  ): Promise<Dispatcher.ResponseData> {
    return request(`${url}/v1/messages`, {
      method: 'POST',
      headers: {
        ...Object.fromEntries(requestHeaders.map((name) => [name, call.headers[name]])),
        ...(wantsBearer ? { authorization: `Bearer ${key}` } : { 'x-api-key': key }),
      },
      body: JSON.stringify(asked),
      signal: call.signal,
      dispatcher: this.#connections.by(call, url),
    });
  }
}
