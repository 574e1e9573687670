import { messagesRequestSchema } from '#shared/model-api/messages.ts';
import { findRequestFaults } from '#shared/model-api/request-rules.ts';
import { parseJson } from '#shared/json.ts';
import { type Reply, type Call, json, languageOf, type Route } from '../core/call.ts';
import { type Accounts, bearerOf } from '../sign-in/accounts.ts';
import { writeAnswer } from './answer-writer.ts';
import { type ModelAnswer, type ModelAnswerInput, modelAnswerSchema } from './model-answer.ts';
import { modelCatalogue } from './model-catalogue.ts';
import { modelError } from './model-error.ts';
import type { ModelForwarder } from './model-forwarder.ts';
import { type ModelServer, type ModelSettings, readModelServer } from './model-server.ts';
import { isTitleRequest, practiceAnswer } from './practice-model.ts';

interface ModelGatewayOptions extends ModelSettings {
  accounts: Accounts;
  /** Set only in tests. The gateway then rejects what a real server would reject. */
  controlToken?: string;
}

/** Serves the model catalogue, issues model keys, and answers or forwards model requests. */
export class ModelGateway {
  readonly #accounts: Accounts;
  readonly #settings: ModelSettings;
  readonly #isStrict: boolean;
  #forwarder: ModelForwarder | undefined;
  readonly #arranged: ModelAnswer[] = [];

  constructor(options: ModelGatewayOptions) {
    this.#accounts = options.accounts;
    this.#settings = options;
    this.#isStrict = options.controlToken !== undefined;
  }

  get routes(): Route[] {
    return [
      { method: 'GET', path: '/models/v2/chat-modes', handle: (call) => this.#list(call) },
      { method: 'POST', path: '/models/v1/keys', handle: (call) => this.#mintKey(call) },
      { method: 'POST', path: '/v1/messages', handle: (call) => this.#answer(call) },
    ];
  }

  /** Queues answers for the next requests. They take precedence over any connected model. */
  arrange(answers: ModelAnswerInput[]): void {
    this.#arranged.push(...answers.map((answer) => modelAnswerSchema.parse(answer)));
  }

  #list(call: Call): Reply {
    this.#accounts.requireAccess(call);
    const server = readModelServer(this.#settings);
    return json(modelCatalogue(server, languageOf(call)));
  }

  #mintKey(call: Call): Reply {
    const { token, expiresAt } = this.#accounts.issueModelKey(this.#accounts.requireAccess(call));
    return json({ key: token, expiresAtMs: expiresAt });
  }

  async #answer(call: Call): Promise<Reply | undefined> {
    const key = call.headers['x-api-key'] ?? bearerOf(call);
    if (!this.#accounts.checkModelKey(String(key))) {
      return modelError(401, 'The model key is missing, expired or revoked.');
    }
    const server = readModelServer(this.#settings);
    if (server && this.#arranged.length === 0) return this.#forward(server, call);

    const text = call.body.toString();
    const { success, data: request, error } = messagesRequestSchema.safeParse(parseJson(text));
    if (!success) return modelError(400, error.message);
    const faults = this.#isStrict ? findRequestFaults(request) : [];
    if (faults.length > 0) return modelError(400, faults.join('\n'));
    const arranged = this.#takeArranged(text, isTitleRequest(request));
    if (server && !arranged) return this.#forward(server, call);
    const practice = (): ModelAnswerInput => practiceAnswer(request);
    return writeAnswer(arranged ?? modelAnswerSchema.parse(practice()), request, call);
  }

  async #forward(server: ModelServer, call: Call): Promise<Reply | undefined> {
    const { ModelForwarder } = await import('./model-forwarder.ts');
    this.#forwarder ??= new ModelForwarder(this.#settings);
    return this.#forwarder.forward(server, call);
  }

  /**
   * Takes the next queued answer. A title request can arrive at any time, so it takes only an answer that
   * matches it.
   */
  #takeArranged(text: string, isTitle: boolean): ModelAnswer | undefined {
    const index = this.#arranged.findIndex(({ match }) =>
      match === undefined ? !isTitle : text.includes(match),
    );
    return index < 0 ? undefined : this.#arranged.splice(index, 1)[0];
  }
}
