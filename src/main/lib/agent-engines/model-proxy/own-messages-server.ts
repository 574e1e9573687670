import { ServerDialect } from '#platform/agent-sdk/model/server-dialect.ts';
import { parseJson } from '#shared/json.ts';
import { messagesRequestSchema } from '#shared/model-api/messages.ts';
import { type OwnUpstream, sendToOwnServer } from './own-server.ts';

/** Adapts an engine's requests to the user's own Messages server. `finishBrokenAnswer` repairs its answers. */
export class OwnMessagesServer {
  readonly #dialect = new ServerDialect({ format: 'anthropic', apiKey: '' });

  async exchange(body: Buffer<ArrayBuffer>, upstream: OwnUpstream): Promise<Response> {
    const request = messagesRequestSchema.safeParse(parseJson(body.toString())).data;
    if (!request?.stream) return upstream.post(body);
    const write = (adapted: object): object => adapted;
    return sendToOwnServer({ dialect: this.#dialect, request, write }, upstream);
  }
}
