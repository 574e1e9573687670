import type { ModelCatalogService } from '../models/model-catalog-service.ts';
import type { ResolvedModelRoute } from '../models/model-routes.ts';

interface SubAgentRequest {
  context: { route: ResolvedModelRoute };
  subTask: string;
  taskId?: string;
  temperature?: number;
  maxOutputTokens?: number;
  thinking?: { enabled: boolean };
  responseFormat?: Record<string, unknown>;
}

const defaultMaxOutputTokens = 8192;

/** Returns the model settings that a query inherits. Throws `SubAgentQueryError` if an own-key model was edited away. */
export function modelPolicy(
  request: SubAgentRequest,
  catalog: Pick<ModelCatalogService, 'connectParentOwnKeyRoute'>,
) {
  const { subTask, taskId, temperature, thinking, responseFormat } = request;
  const { route } = request.context;
  const { contextWindow, maxOutputTokens = defaultMaxOutputTokens } = route.limits;
  const isOwnKey = route.catalogSource === 'local-byok';
  return {
    model: isOwnKey ? catalog.connectParentOwnKeyRoute(route).payload : route.modelId,
    subTask,
    ...(taskId !== undefined && { taskId }),
    parameters: {
      ...(contextWindow !== undefined && { contextWindow }),
      ...(temperature !== undefined && { temperature }),
      max_tokens: request.maxOutputTokens ?? maxOutputTokens,
      ...(thinking && { enable_thinking: thinking.enabled }),
      ...(thinking?.enabled === false && { reasoningEffort: 'none' }),
      ...(responseFormat && { response_format: responseFormat }),
    },
  };
}
