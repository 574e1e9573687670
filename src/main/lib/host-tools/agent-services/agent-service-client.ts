import * as z from 'zod';
import type { ServiceClient } from '#main/auth/api/service-client.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  agentServicePaths,
  type AgentServiceStatus,
  agentServiceStatusSchema,
  type EnvironmentPackage,
  packageAnswerSchema,
  scriptSignatureSchema,
  type SearchFailure,
  searchFailureSchema,
  type SearchServer,
  searchServerOutcomeSchema,
} from '#shared/agent-services.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { normalizeResults, type WebSearchResult } from '../web-search/search-results.ts';
import type { SearchContext, SearchRequest } from '../web-search/web-search-tool.ts';

interface Deps {
  service: Pick<ServiceClient, 'call'>;
  log: CategoryLogger;
}

const noServices: AgentServiceStatus = {
  search: null,
  hasPackages: false,
  hasSignedScripts: false,
};
const statusTimeoutMs = 3000;
const statusRetryMs = 60_000;
/** The back end itself waits up to 20 seconds for the search server, and then says what is wrong with it. */
const searchTimeoutMs = 30_000;

const searchAnswerSchema = z.object({
  query: z.string(),
  provider: z.string().optional(),
  results: z.unknown().optional(),
  failure: searchFailureSchema.optional(),
});

const failureMessages: Record<SearchFailure, string> = {
  unreachable: 'The search server cannot be reached.',
  refused: 'The search server refused the request.',
  limited: 'The search server allows no more requests at the moment.',
  invalid: 'The search server sent no usable answer.',
};

/** Calls the services that search the web, find runtime packages and sign skill scripts. */
export class AgentServiceClient {
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  /** `until` counts from the start of this process, because the computer's clock may be set back. */
  #offer: { activationId: string; status: Promise<AgentServiceStatus>; until: number } | undefined;

  /** Fires when the user has changed the search server. */
  readonly onChanged = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async getStatus(): Promise<AgentServiceStatus> {
    const request = { method: 'GET', path: agentServicePaths.status, timeoutMs: statusTimeoutMs };
    return this.#deps.service.call(request, agentServiceStatusSchema);
  }

  /**
   * Returns the services that the agent may be offered, or none if that is unknown. The answer is kept for the
   * whole sign-in, because a changing tool list would invalidate the model's prompt cache.
   */
  getOffer(): Promise<AgentServiceStatus> {
    const { activationId } = requireChatIdentityScope();
    const known = this.#offer;
    if (known?.activationId === activationId && performance.now() < known.until)
      return known.status;
    const status = this.getStatus().catch((error: unknown) => {
      this.#deps.log.warn('Failed to read the agent services', { error: errorMessage(error) });
      offer.until = performance.now() + statusRetryMs;
      return noServices;
    });
    const offer = { activationId, status, until: Infinity };
    this.#offer = offer;
    return status;
  }

  /** Tries the server and saves it, or returns why it does not work. */
  async setSearchServer(server: SearchServer | null): Promise<{ failure?: SearchFailure }> {
    const request = {
      method: 'PUT',
      path: agentServicePaths.searchServer,
      json: { server },
      timeoutMs: searchTimeoutMs,
    };
    const outcome = await this.#deps.service.call(request, searchServerOutcomeSchema);
    if (outcome.failure) return outcome;
    this.#offer = undefined;
    this.#changed.emit();
    return outcome;
  }

  async search(
    { query, maxResults, timeRange }: SearchRequest,
    { sessionId, runtimeScopeId, invocation, signal }: SearchContext,
  ): Promise<WebSearchResult> {
    const headers = {
      'x-session-id': sessionId,
      'x-runtime-scope-id': runtimeScopeId,
      'x-turn-id': invocation.turnId,
    };
    const json = { query, max_results: maxResults, time_range: timeRange };
    const request = {
      method: 'POST',
      path: agentServicePaths.search,
      headers,
      json,
      signal,
      timeoutMs: searchTimeoutMs,
    };
    const { failure, results, ...answer } = await this.#deps.service.call(
      request,
      searchAnswerSchema,
    );
    if (failure) throw new Error(failureMessages[failure]);
    return { ...answer, results: normalizeResults(results, maxResults) };
  }

  async findPackage(queryString: string, signal: AbortSignal): Promise<EnvironmentPackage | null> {
    const query = Object.fromEntries(new URLSearchParams(queryString));
    const request = { method: 'GET', path: agentServicePaths.packages, query, signal };
    return (await this.#deps.service.call(request, packageAnswerSchema)).package;
  }

  /** Returns the variables with which a script proves its caller. Throws unless the service trusts the script. */
  async signScript(fingerprint: string, signal: AbortSignal): Promise<Record<string, string>> {
    const json = { fingerprint };
    const request = { method: 'POST', path: agentServicePaths.scriptSignature, json, signal };
    const { variables } = await this.#deps.service.call(request, scriptSignatureSchema);
    if (!variables) throw new Error('This script is not approved for signing. Run it with Bash');
    return variables;
  }
}
