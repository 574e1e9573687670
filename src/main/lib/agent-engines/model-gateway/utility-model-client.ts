import { withDeadline } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import type { MessagesRequest } from '#shared/model-api/messages.ts';
import type { ModelCatalogService } from '../models/model-catalog-service.ts';
import type { CredentialOwner } from './gateway-credentials.ts';
import type { ModelGateway } from './model-gateway.ts';

interface Deps {
  catalog: Pick<ModelCatalogService, 'resolveUtilityRoute'>;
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
  signal?: AbortSignal;
}

export interface AuxiliaryAnswer {
  assistantText: string;
  /** True if the answer reached `maxTokens`. */
  truncated: boolean;
}

/** Sends single, non-streaming requests to a model outside any conversation. */
export class UtilityModelClient {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async query(query: AuxiliaryQuery): Promise<AuxiliaryAnswer> {
    const { catalog, gateway } = this.#deps;
    const { purpose, level, timeoutMs, signal } = query;
    const { modelId, requestOverrides } = await catalog.resolveUtilityRoute({
      purpose,
      level,
      fallbackMode: 'model-api',
      options: { signal },
    });
    const { transport, auth } = gateway.connect(query.owner);
    const request: MessagesRequest = {
      model: modelId,
      max_tokens: query.maxTokens,
      system: query.systemPrompt,
      messages: [{ role: 'user', content: query.prompt }],
      ...requestOverrides,
    };
    return withDeadline(
      timeoutMs,
      async (deadline) => {
        const response = await transport.fetch(`${transport.baseUrl}/v1/messages`, {
          method: 'POST',
          headers: {
            'content-type': 'application/json',
            'anthropic-version': '2023-06-01',
            ...(await auth()),
          },
          body: JSON.stringify(request),
          signal: deadline,
        });
        if (!response.ok) throw utilityModelError(purpose, response.status);
        return readAnswer(await response.json());
      },
      { signal, what: `Model call for ${purpose}` },
    );
  }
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
