import { messagesRequestSchema } from '#shared/model-api/messages.ts';
import { findRequestFaults } from '#shared/model-api/request-rules.ts';
import { parseJson } from '#shared/json.ts';
import { type Answer, type Call, json, languageOf, type Route } from '../core/call.ts';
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
  /** Tests are to see what a real server would refuse. */
  controlToken?: string;
}

/** The list of models, the keys that open them, and the way to whatever model answers. */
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

  /** The next requests get these answers, in order, whatever model is connected. */
  arrange(answers: ModelAnswerInput[]): void {
    this.#arranged.push(...answers.map((answer) => modelAnswerSchema.parse(answer)));
  }

  #list(call: Call): Answer {
    this.#accounts.requireAccess(call);
    const server = readModelServer(this.#settings);
    return json(modelCatalogue(server?.model, languageOf(call)));
  }

  #mintKey(call: Call): Answer {
    const { token, expiresAt } = this.#accounts.issueModelKey(this.#accounts.requireAccess(call));
    return json({ key: token, expiresAtMs: expiresAt });
  }

  async #answer(call: Call): Promise<Answer | undefined> {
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
    const practice = (): ModelAnswerInput =>
      practiceAnswer(request, this.#settings.environmentFile);
    return writeAnswer(arranged ?? modelAnswerSchema.parse(practice()), request, call);
  }

  async #forward(server: ModelServer, call: Call): Promise<Answer | undefined> {
    const { ModelForwarder } = await import('./model-forwarder.ts');
    this.#forwarder ??= new ModelForwarder(this.#settings);
    return this.#forwarder.forward(server, call);
  }

  /** A title is asked for at any time, so it takes only an answer that is meant for it. */
  #takeArranged(text: string, isTitle: boolean): ModelAnswer | undefined {
    const index = this.#arranged.findIndex(({ match }) =>
      match === undefined ? !isTitle : text.includes(match),
    );
    return index < 0 ? undefined : this.#arranged.splice(index, 1)[0];
  }
}
