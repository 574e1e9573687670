import type { OwnKeyModel } from '#platform/agent-sdk/options.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import type { MessagesRequest } from '#shared/model-api/messages.ts';
import { modelApiFormatSchema } from '#shared/model-api/model-api-format.ts';
import type { ModelCatalogService } from '../models/model-catalog-service.ts';
import type { UtilityRouteLease } from '../models/utility-routes.ts';
import type { SessionModelRouteService } from '../session-routes/session-model-route-service.ts';
import type { CredentialOwner } from './gateway-credentials.ts';
import type { ModelGateway } from './model-gateway.ts';

interface Deps {
  catalog: Pick<ModelCatalogService, 'resolveUtilityRoute' | 'connectOwnKeyRoute'>;
  routes: Pick<SessionModelRouteService, 'getSelectedModelKey'>;
  gateway: Pick<ModelGateway, 'connect'>;
}

export interface AuxiliaryQuery {
  /** Selects the catalogue's utility route, if it has one for this purpose. */
  purpose: string;
  level: 'standard' | 'lite';
  systemPrompt: string;
  prompt: string;
  maxTokens: number;
  timeoutMs: number;
  owner: CredentialOwner;
  /** The conversation that the query is about. If it runs on an own-key model, so does the query. */
  subChatId?: string;
  signal?: AbortSignal;
}

export interface AuxiliaryAnswer {
  assistantText: string;
  /** True if the answer reached `maxTokens`. */
  truncated: boolean;
}

/** Many own-key models think before they answer, and would use up a small output limit on that. */
const thinkingAllowance = 2048;

/** Sends single requests to a model outside any conversation. */
export class UtilityModelClient {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async query(query: AuxiliaryQuery): Promise<AuxiliaryAnswer> {
    const { catalog, routes } = this.#deps;
    const { purpose, level, timeoutMs, signal } = query;
    const route = await catalog.resolveUtilityRoute({
      purpose,
      level,
      fallbackMode: 'model-api',
      selectedModelKey: routes.getSelectedModelKey(query.subChatId),
      options: { signal },
    });
    const ownKey = catalog.connectOwnKeyRoute({ ...route, modeKey: route.modelKey });
    return withDeadline(
      timeoutMs,
      (deadline) =>
        ownKey
          ? askOwnServer(query, route, ownKey, deadline)
          : this.#askGateway(query, route, deadline),
      { signal, what: `Model call for ${purpose}` },
    );
  }

  async #askGateway(
    query: AuxiliaryQuery,
    { modelId, requestOverrides }: UtilityRouteLease,
    signal: AbortSignal,
  ): Promise<AuxiliaryAnswer> {
    const { transport, auth } = this.#deps.gateway.connect(query.owner);
    const request: MessagesRequest = {
      model: modelId,
      max_tokens: query.maxTokens,
      system: query.systemPrompt,
      messages: [{ role: 'user', content: query.prompt }],
      ...requestOverrides,
    };
    const response = await transport.fetch(`${transport.baseUrl}/v1/messages`, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        'anthropic-version': '2023-06-01',
        ...(await auth()),
      },
      body: JSON.stringify(request),
      signal,
    });
    if (!response.ok) throw utilityModelError(query.purpose, response.status);
    return readAnswer(await response.json());
  }
}

/** Throws a `ModelFailure` if the server fails. */
async function askOwnServer(
  { systemPrompt, prompt, maxTokens }: AuxiliaryQuery,
  { modelId, apiProtocol, limits = {} }: UtilityRouteLease,
  ownKey: OwnKeyModel,
  signal: AbortSignal,
): Promise<AuxiliaryAnswer> {
  const { callModel } = await import('#platform/agent-sdk/call-model.ts');
  const { contextWindow = 0, maxOutputTokens = Infinity } = limits;
  const { text, stopReason } = await callModel({
    model: {
      id: modelId,
      format: modelApiFormatSchema.parse(apiProtocol),
      ownKey,
      contextWindow,
      maxOutputTokens: Math.min(maxTokens + thinkingAllowance, maxOutputTokens),
    },
    system: systemPrompt,
    prompt,
    signal,
    requestLimits: { maxAttempts: 2 },
  });
  return { assistantText: text, truncated: stopReason === 'max_tokens' };
}

async function readAnswer(body: unknown): Promise<AuxiliaryAnswer> {
  const { messagesResponseSchema } = await import('#shared/model-api/messages.ts');
  const { content, stop_reason: stopReason } = messagesResponseSchema.parse(body);
  const texts = content.map((block) => (block.type === 'text' ? block.text : ''));
  return { assistantText: texts.join(''), truncated: stopReason === 'max_tokens' };
}

function utilityModelError(purpose: string, status: number): CodedError {
  return new CodedError('UTILITY_MODEL_FAILED', {
    details: { kind: 'utility_model', purpose, status },
  });
}
