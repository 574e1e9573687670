import { randomUUID } from 'node:crypto';
import { sendWithRenewal } from '#main/auth/api/api-session.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson, toWellFormedJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { modelApiFormats, modelApiFormatSchema } from '#shared/model-api/model-api-format.ts';
import { buildAuthenticatedUpstreamHeaders } from './upstream-headers.ts';
import type { ModelCatalogService } from '../models/model-catalog-service.ts';
import type { UtilityRouteLease } from '../models/utility-routes.ts';
import type { SessionModelRouteService } from '../session-routes/session-model-route-service.ts';
import { messageFormatStrategies } from './message-formats.ts';
import type { AcquiredCredential, CredentialRequest, ModelGateway } from './model-gateway.ts';
import { connectOwnServer } from './own-server-query.ts';
import {
  type AskModel,
  type AuxiliaryAnswer,
  type AuxiliaryQuery,
  type ToolCall,
  type ToolResult,
  type UtilityConversation,
  UtilityModelGatewayError,
  type UtilityTool,
} from './utility-query.ts';

interface Deps {
  catalog: Pick<ModelCatalogService, 'resolveUtilityRoute' | 'connectOwnKeyRoute'>;
  routes: Pick<SessionModelRouteService, 'getSelectedModelKey'>;
  gateway: Pick<ModelGateway, 'origin' | 'acquire'>;
  fetch: typeof globalThis.fetch;
  /** Returns the headers that identify this build to the gateway. */
  getOriginHeaders?: () => Record<string, string>;
  log: CategoryLogger;
}

const defaultMaxRounds = 4;
const userAgent = 'NuvikWork-UtilityModel/1';

/** Asks a model for small answers outside any conversation, with a bounded number of tool rounds. */
export class UtilityModelClient {
  readonly modelRouteKind = 'model-api';
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async query(query: AuxiliaryQuery): Promise<AuxiliaryAnswer> {
    const { purpose, timeoutMs, signal, correlationId } = query;
    const startedAt = Date.now();
    const { route } = await this.resolveRouteLease(query);
    const ownKey = this.#deps.catalog.connectOwnKeyRoute({ ...route, modeKey: route.modelKey });
    const converse = (deadline: AbortSignal) => {
      const ask = ownKey
        ? connectOwnServer(query, route, ownKey, deadline)
        : this.#connectGateway(query, route, deadline);
      return this.#runRounds(query, ask, deadline);
    };
    const limits = { signal, what: `Model call for ${purpose}` };
    const { roundsCompleted, ...answer } = await withDeadline(timeoutMs, converse, limits);
    const result = { ...answer, route };
    return this.completeQuery({
      queryId: randomUUID(),
      correlationId,
      result,
      roundsCompleted,
      startedAt,
    });
  }

  async resolveRouteLease(query: AuxiliaryQuery): Promise<{ route: UtilityRouteLease }> {
    const { catalog, routes, log } = this.#deps;
    const { purpose, level, modelKey, signal } = query;
    const route = await catalog.resolveUtilityRoute({
      purpose,
      level,
      modelKey,
      fallbackMode: 'model-api',
      selectedModelKey: query.selectedModelKey ?? routes.getSelectedModelKey(query.subChatId),
      options: { signal },
    });
    log.info('Utility model route lease resolved', {
      ...describeRoute(route),
      providerStrategyId: route.providerStrategyId ?? null,
      catalogScope: route.catalogScopeId.slice(-8),
    });
    return { route: Object.freeze({ ...route, limits: Object.freeze({ ...route.limits }) }) };
  }

  async acquireCredential(
    { owner, credentialAudience: audience = 'utility-model', appModeId }: AuxiliaryQuery,
    reason: CredentialRequest['reason'],
    rejectedCredentialId?: string,
  ): Promise<AcquiredCredential> {
    try {
      return await this.#deps.gateway.acquire({
        ...owner,
        audience,
        appModeId,
        reason,
        rejectedCredentialId,
      });
    } catch (error) {
      if (error instanceof LocalIdentityError) throw error;
      throw new UtilityModelGatewayError('Utility model credential is unavailable', 503, error);
    }
  }

  /** Runs the calls in order. A failing tool gives an error result, which the model sees. */
  async executeTools(
    calls: readonly ToolCall[],
    allowed: ReadonlyMap<string, UtilityTool>,
    resultLog: AuxiliaryAnswer['toolCalls'],
    signal?: AbortSignal,
  ): Promise<ToolResult[]> {
    const results: ToolResult[] = [];
    for (const call of calls) {
      signal?.throwIfAborted();
      const { text, isError } = await runTool(allowed.get(call.name), call);
      resultLog.push({ name: call.name, input: call.input, resultText: text, isError });
      results.push({ toolCallId: call.id, text, isError });
    }
    return results;
  }

  completeQuery(outcome: {
    queryId: string;
    correlationId?: string;
    result: AuxiliaryAnswer;
    roundsCompleted: number;
    startedAt: number;
  }): AuxiliaryAnswer {
    const { queryId, correlationId = null, result, roundsCompleted, startedAt } = outcome;
    this.#deps.log.info('Utility model query completed', {
      queryId,
      correlationId,
      ...describeRoute(result.route),
      executionOwner: 'devizovev',
      roundsCompleted,
      toolCallCount: result.toolCalls.length,
      failedToolCallCount: result.toolCalls.filter(({ isError }) => isError).length,
      truncated: result.truncated,
      durationMs: Date.now() - startedAt,
    });
    return result;
  }

  async #runRounds(query: AuxiliaryQuery, ask: AskModel, signal: AbortSignal) {
    const { systemPrompt, prompt: userPrompt, tools = [], maxRounds = defaultMaxRounds } = query;
    const allowed = new Map(tools.map((tool) => [tool.name, tool]));
    const conversation: UtilityConversation = { systemPrompt, userPrompt, turns: [] };
    const resultLog: AuxiliaryAnswer['toolCalls'] = [];
    for (let roundsCompleted = 1; ; roundsCompleted++) {
      const { text: assistantText, toolCalls, truncated } = await ask(conversation);
      const hasPendingToolCalls = toolCalls.length > 0;
      // The arguments of a call in a truncated answer may be cut off.
      if (!hasPendingToolCalls || truncated || roundsCompleted >= maxRounds) {
        return {
          assistantText,
          toolCalls: resultLog,
          hasPendingToolCalls,
          truncated,
          roundsCompleted,
        };
      }
      const toolResults = await this.executeTools(toolCalls, allowed, resultLog, signal);
      conversation.turns.push({ assistantText, toolCalls, toolResults });
    }
  }

  #connectGateway(query: AuxiliaryQuery, route: UtilityRouteLease, signal: AbortSignal): AskModel {
    const { gateway, fetch, getOriginHeaders } = this.#deps;
    const { temperature, billingTurnId, owner } = query;
    const format = modelApiFormatSchema.parse(route.apiProtocol);
    const strategy = messageFormatStrategies[format];
    const post = (credential: AcquiredCredential, body: string): Promise<Response> => {
      const headers = buildAuthenticatedUpstreamHeaders({
        headers: { 'content-type': 'application/json', ...strategy.headers },
        originHeaders: getOriginHeaders?.(),
        turn: billingTurnId
          ? { state: 'active', headers: { 'x-turn-id': billingTurnId } }
          : undefined,
        sessionId: owner.sessionId,
        userAgent,
        credential,
      });
      const url = `${gateway.origin}/v1/${modelApiFormats[format].path}`;
      return fetch(url, { method: 'POST', headers, body, signal });
    };
    return async (conversation) => {
      const request = {
        model: route.modelId,
        temperature,
        ...strategy.buildRequest(conversation, query),
      };
      const body = toWellFormedJson({ ...request, ...route.requestOverrides });
      const credential = await this.acquireCredential(query, 'request');
      const response = await sendWithRenewal(
        credential,
        (current) => post(current, body),
        () => this.acquireCredential(query, 'rejected', credential.id),
      );
      return strategy.parseResponse(await readResponse(response));
    };
  }
}

async function readResponse(response: Response): Promise<Record<string, unknown>> {
  const { ok, status } = response;
  const body = parseJson(await response.text());
  if (!ok)
    throw new UtilityModelGatewayError(`Utility model request failed with ${status}`, status);
  if (isRecord(body) && !body.error) return body;
  throw new UtilityModelGatewayError('Utility model response is not an answer', 502);
}

async function runTool(
  tool: UtilityTool | undefined,
  { id, name, input }: ToolCall,
): Promise<Omit<ToolResult, 'toolCallId'>> {
  if (!tool) return { text: `Tool is not allowed: ${name}`, isError: true };
  try {
    const result = await tool.execute(input, { toolCallId: id });
    return { text: toText(result), isError: isRecord(result) && result.isError === true };
  } catch (error) {
    return { text: errorMessage(error), isError: true };
  }
}

function toText(result: unknown): string {
  if (typeof result === 'string') return result;
  if (isRecord(result) && typeof result.text === 'string') return result.text;
  if (isRecord(result) && Array.isArray(result.content))
    return result.content.map(toText).join('\n');
  return JSON.stringify(result ?? null);
}

function describeRoute({ purpose, level, apiProtocol, catalogVersion }: UtilityRouteLease) {
  return { purpose, level, apiProtocol, catalogVersion };
}
