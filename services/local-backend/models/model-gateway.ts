import { type MessagesRequest, messagesRequestSchema } from '#shared/model-api/messages.ts';
import { findRequestFaults } from '#shared/model-api/request-rules.ts';
import { parseJson } from '#shared/json.ts';
import { type Reply, type Call, json, languageOf, type Route } from '../core/call.ts';
import { type Accounts, bearerOf } from '../sign-in/accounts.ts';
import type { UsageService } from '../usage/usage-service.ts';
import { writeAnswer } from './answer-writer.ts';
import { readConversation } from './conversation.ts';
import { type ModelAnswer, type ModelAnswerInput, modelAnswerSchema } from './model-answer.ts';
import { modelCatalogue } from './model-catalogue.ts';
import { modelError } from './model-error.ts';
import type { ModelForwarder } from './model-forwarder.ts';
import { type ModelServer, type ModelSettings, readModelServer } from './model-server.ts';
import { isSideRequest, practiceAnswer } from './practice-model.ts';
import { responsesFormat } from './responses-format.ts';
import { responsesRequestSchema, toMessagesRequest } from './responses-request.ts';

interface ModelGatewayOptions extends ModelSettings {
  accounts: Accounts;
  usage: UsageService;
  /** Set only in tests. The gateway then rejects what a real server would reject. */
  controlToken?: string;
}

/** Serves the model catalogue, issues model keys, and answers or forwards model requests. */
export class ModelGateway {
  readonly #accounts: Accounts;
  readonly #usage: UsageService;
  readonly #settings: ModelSettings;
  readonly #isStrict: boolean;
  #forwarder: ModelForwarder | undefined;
  readonly #arranged: ModelAnswer[] = [];
  readonly #answers = new Set<Promise<void>>();

  constructor(options: ModelGatewayOptions) {
    this.#accounts = options.accounts;
    this.#usage = options.usage;
    this.#settings = options;
    this.#isStrict = options.controlToken !== undefined;
  }

  get routes(): Route[] {
    return [
      { method: 'GET', path: '/models/v2/chat-modes', handle: (call) => this.#list(call) },
      { method: 'POST', path: '/models/v1/keys', handle: (call) => this.#mintKey(call) },
      { method: 'POST', path: '/v1/messages', handle: (call) => this.#follow(call).#answer(call) },
      {
        method: 'POST',
        path: '/v1/responses',
        handle: (call) => this.#follow(call).#answerResponses(call),
      },
    ];
  }

  /** The answers that are being sent. Each promise resolves at the end. */
  get answers(): Promise<void>[] {
    return [...this.#answers];
  }

  /** Queues answers for the next requests. They take precedence over any connected model. */
  arrange(answers: ModelAnswerInput[]): void {
    this.#arranged.push(...answers.map((answer) => modelAnswerSchema.parse(answer)));
  }

  forgetArranged(): void {
    this.#arranged.length = 0;
  }

  #follow({ response }: Call): this {
    const answer = new Promise<void>((resolve) => response.once('close', resolve));
    this.#answers.add(answer);
    void answer.then(() => this.#answers.delete(answer));
    return this;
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

  /** Returns the refusal of a request without a valid key or beyond the user's limit. */
  #refuse(call: Call): Reply | undefined {
    const key = call.headers['x-api-key'] ?? bearerOf(call);
    const access = this.#accounts.checkModelKey(String(key));
    if (!access) return modelError(401, 'The model key is missing, expired or revoked.');
    if (!this.#usage.admit(access, call)) return modelError(402, 'The monthly limit is used up.');
    return undefined;
  }

  async #answer(call: Call): Promise<Reply | undefined> {
    const refusal = this.#refuse(call);
    if (refusal) return refusal;
    const server = readModelServer(this.#settings);
    if (server && this.#arranged.length === 0) return this.#forward(server, call);

    const text = call.body.toString();
    const { success, data: request, error } = messagesRequestSchema.safeParse(parseJson(text));
    if (!success) return modelError(400, error.message);
    const faults = this.#isStrict ? findRequestFaults(request) : [];
    if (faults.length > 0) return modelError(400, faults.join('\n'));
    const arranged = this.#takeArranged(text, request);
    if (server && !arranged) return this.#forward(server, call);
    const practice = (): ModelAnswerInput => practiceAnswer(request);
    return writeAnswer(arranged ?? modelAnswerSchema.parse(practice()), request, call);
  }

  async #answerResponses(call: Call): Promise<Reply | undefined> {
    const refusal = this.#refuse(call);
    if (refusal) return refusal;
    const text = call.body.toString();
    const { success, data, error } = responsesRequestSchema.safeParse(parseJson(text));
    if (!success) return modelError(400, error.message);
    const request = toMessagesRequest(data);
    const arranged = this.#takeArranged(text, request);
    if (!arranged && readModelServer(this.#settings)) {
      return modelError(400, 'The connected model speaks only the Messages format.');
    }
    const answer = arranged ?? modelAnswerSchema.parse(practiceAnswer(request));
    return writeAnswer(answer, request, call, responsesFormat(data));
  }

  async #forward(server: ModelServer, call: Call): Promise<Reply | undefined> {
    const { ModelForwarder } = await import('./model-forwarder.ts');
    this.#forwarder ??= new ModelForwarder(this.#settings);
    return this.#forwarder.forward(server, call);
  }

  /**
   * Takes the next queued answer. A side request can arrive at any time, so it takes only an answer that
   * matches it.
   */
  #takeArranged(text: string, request: MessagesRequest): ModelAnswer | undefined {
    const index = this.#arranged.findIndex(({ match }) =>
      match === undefined ? !isSideRequest(request) : text.includes(match),
    );
    if (index < 0) return undefined;
    const answer = this.#arranged.splice(index, 1)[0]!;
    if (!answer.quotesQuestion) return answer;
    return { ...answer, text: [`“${readConversation(request).question}” `, answer.text].flat() };
  }
}
