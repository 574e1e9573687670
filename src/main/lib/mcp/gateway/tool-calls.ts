import { randomUUID } from 'node:crypto';
import type { CallToolResult } from '@modelcontextprotocol/server';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import type { RelayCapability } from '#main/lib/host-tools/registry/relay-capability.ts';
import { joinContext } from '#main/lib/permissions/hooks/hook-decision.ts';
import type {
  HostToolAuthorizer,
  HostToolRequest,
} from '#main/lib/permissions/host-tool-authorizer.ts';
import { formatToolDenial } from '#main/lib/permissions/interactions/tool-denial.ts';
import { getsSecrets } from '#main/lib/permissions/secret-release.ts';
import type { ToolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { runProtectedToolCall } from '#main/lib/security/sensitive-data.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { type ShellRequest, waitUntimed } from '#platform/agent-sdk/tools/shell-command.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { parseJson } from '#shared/json.ts';
import {
  discoveryBudgetHeader,
  normalizeMcpToolDiscoveryBudget,
} from '#shared/mcp/discovery-budget.ts';
import type { CallOrigin } from '#shared/mcp/call-origin.ts';
import {
  lazyCallToolName,
  readLazyArguments,
  resolveHostMcpPermissionInvocation,
} from '#shared/mcp/permission-invocation.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import {
  runWithUpstreamRequestContext,
  type UpstreamRequestContext,
} from '../upstream/request-context.ts';
import { turnQueries } from '../upstream/turn-queries.ts';
import { acquireHostMcpExecutionAbortScope } from './abort-scope.ts';
import {
  applyHostMcpHookDecision,
  applyHostMcpToolDenialControl,
  type HostMcpConfirmationLeaseRegistry,
  projectHostToolDenialToCallToolResult,
  refuseToolCall,
} from './call-control.ts';
import { findLookupHandler } from './lazy-tools.ts';
import type { SearchedCatalog } from './paged-search.ts';
import { assertCurrentRelay, describeForReview } from './relayed-calls.ts';
import type { CapabilityContext, ToolTurn } from './runtime-capabilities.ts';
import type { SessionCatalog } from './session-catalog.ts';
import type { ToolRouter, ToolTarget } from './tool-router.ts';

interface Deps {
  router: ToolRouter;
  catalog: Pick<SessionCatalog, 'listDiscoverable' | 'createRequest'>;
  pool: Pick<McpClientPool, 'preparePublicExternalConnectors'>;
  authorizer: Pick<HostToolAuthorizer, 'authorize' | 'reviewResult'>;
  confirmations: Pick<ToolConfirmationRegistry, 'resolveWithKey'>;
  confirmationLeases: HostMcpConfirmationLeaseRegistry;
  getToolDescriptionMaxChars?: SearchedCatalog['getToolDescriptionMaxChars'];
  log: CategoryLogger;
}

/** A `tools/call` request, from either endpoint. */
export interface ToolRequest extends Pick<
  HostToolCall,
  | 'callId'
  | 'signal'
  | 'headers'
  | 'forwardedHeaders'
  | 'isRelayCall'
  | 'vzxCliRelay'
  | 'reportProgress'
> {
  name: string;
  input: Record<string, unknown>;
  origin: CallOrigin;
  /** The run of the workspace CLI that a call from the virtual machine belongs to. */
  invocation?: unknown;
}

/** Takes a tool call through routing, the confirmation lease, authorisation, the tool and the hooks. */
export class ToolCalls {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Never throws: refusals and failures are tool results, which the model can act on. */
  async call(context: CapabilityContext, request: ToolRequest): Promise<CallToolResult> {
    const turn = context.agent.getRunningTurn();
    if (!turn) return refuseToolCall('MCP_CAPABILITY_DENIED');
    const scope = acquireHostMcpExecutionAbortScope(context, turn.signal, request.signal);
    const { vzxCliRelay: relay } = request;
    const signal = relay ? AbortSignal.any([scope.signal, relay.signal]) : scope.signal;
    try {
      return await context.runWithContext(signal, () =>
        runWithUpstreamRequestContext(toUpstreamContext(turn, request), () =>
          relay
            ? this.#routeRelayed(context, turn, { ...request, signal }, relay)
            : this.#route(context, turn, { ...request, signal }),
        ),
      );
    } catch (error) {
      // The message is not logged, because it may quote whatever a connector has sent.
      const fields = { name: request.name, code: errorCode(error) };
      this.#deps.log.warn('Failed to call a tool', {
        ...fields,
        abortedBy: scope.getAbortSource(),
      });
      return refuseToolCall(describeFailure(error));
    } finally {
      scope.release();
    }
  }

  async #route(
    context: CapabilityContext,
    turn: ToolTurn,
    request: ToolRequest,
  ): Promise<CallToolResult> {
    const { router } = this.#deps;
    const { name, input, signal } = request;
    const lookUp = findLookupHandler(name);
    if (lookUp) {
      const budget = parseJson(request.headers.get(discoveryBudgetHeader) ?? '');
      try {
        const catalog = await this.#getDiscoveryCatalog(context, signal);
        return lookUp(input, catalog, normalizeMcpToolDiscoveryBudget(budget));
      } catch (error) {
        this.#deps.log.warn(`${name} failed`, { code: errorCode(error) });
        return refuseToolCall(`Error: ${errorMessage(error)}`);
      }
    }

    const call = this.#createCall(context, turn, request);
    const isLazy = name === lazyCallToolName;
    if (isLazy && !readLazyArguments(input)) {
      return refuseToolCall('"arguments" must be an object, so nothing was called.');
    }
    const { toolName, toolInput } = resolveHostMcpPermissionInvocation(name, input);
    const target = isLazy
      ? await router.resolveLazy(context, toolName, call, toolInput)
      : await router.resolve(context, name, call, input);
    if ('refusal' in target) return target.refusal;
    return this.#runWithLease(target, {
      ...target.subject,
      ...describeCaller(turn, request, call),
      input: target.input,
    });
  }

  /** Serves the shim of a shell command, which reaches only what its relay names. */
  async #routeRelayed(
    context: CapabilityContext,
    turn: ToolTurn,
    request: ToolRequest,
    relay: RelayCapability,
  ): Promise<CallToolResult> {
    const { router, confirmations } = this.#deps;
    const { name } = request;
    assertCurrentRelay(context, relay);
    const { input, toToolInput } = describeForReview(relay, request);
    const fullName = builtinToolPrefix + name;
    const isConfirmationGated = Boolean(confirmations.resolveWithKey(fullName));
    const call = this.#createCall(context, turn, request);
    const target = await router.resolve(context, name, call);
    if ('refusal' in target) return target.refusal;
    const result = await this.#runWithLease(
      { ...target, toToolInput },
      {
        ...target.subject,
        ...describeCaller(turn, request, call),
        input,
        reason: relay.description,
        isPreauthorized: relay.identityContext !== undefined && !isConfirmationGated,
      },
      relay,
    );
    // The conversation may have moved to another environment meanwhile.
    assertCurrentRelay(context, relay);
    return result;
  }

  #createCall(context: CapabilityContext, turn: ToolTurn, request: ToolRequest): HostToolCall {
    const call: HostToolCall = {
      ...toHostToolCall(context, turn, request),
      admitAddress: async (url) => {
        const page = { toolName: 'WebFetch', aliases: [], input: { url } };
        const authorization = await this.#deps.authorizer.authorize({
          ...describeCaller(turn, request, call),
          ...page,
        });
        if (!('denial' in authorization)) return;
        applyHostMcpToolDenialControl({ turn }, authorization.denial);
        throw new Error(formatToolDenial(authorization.denial));
      },
    };
    return call;
  }

  async #getDiscoveryCatalog(context: CapabilityContext, signal: AbortSignal) {
    const { pool, catalog, getToolDescriptionMaxChars } = this.#deps;
    await pool.preparePublicExternalConnectors(context.scope, signal);
    const entries = await catalog.listDiscoverable(context);
    const { upstreams: servers } = catalog.createRequest(context);
    return { entries, servers, getToolDescriptionMaxChars };
  }

  /** Runs a call that belongs to no engine's session, with the same approvals and hooks. */
  runAuthorizedCall(target: ToolTarget, request: HostToolRequest): Promise<CallToolResult> {
    return this.#runWithLease(target, request);
  }

  /** `command` is the running shell command that makes the call, if any. */
  async #runWithLease(
    target: ToolTarget,
    request: HostToolRequest,
    command: Pick<ShellRequest, 'suspendTimeLimit'> = {},
  ): Promise<CallToolResult> {
    const { chatId: sourceChatId, subChatId } = request.turn;
    const { toolName } = request;
    const lease = this.#deps.confirmationLeases.acquire({ toolName, sourceChatId, subChatId });
    if ('denial' in lease) return projectHostToolDenialToCallToolResult(lease.denial);
    try {
      return await this.#runAuthorized(target, request, command);
    } finally {
      lease.release();
    }
  }

  async #runAuthorized(
    target: ToolTarget,
    request: HostToolRequest,
    command: Pick<ShellRequest, 'suspendTimeLimit'>,
  ): Promise<CallToolResult> {
    const { authorizer } = this.#deps;
    const authorization = await waitUntimed(command, () => authorizer.authorize(request));
    if ('denial' in authorization) {
      applyHostMcpToolDenialControl(request, authorization.denial);
      return projectHostToolDenialToCallToolResult(authorization.denial);
    }
    request.signal.throwIfAborted();
    const input = target.toToolInput?.(authorization.input) ?? authorization.input;
    const result = await runProtectedToolCall(
      {
        turn: request.turn,
        input,
        signal: request.signal,
        restoresInput: getsSecrets(request),
      },
      target.run,
    );
    const review = await authorizer.reviewResult(
      { ...request, input: authorization.input },
      result,
    );
    if (review.terminate) request.turn.stop({ taskStatus: 'cancelled' });
    return applyHostMcpHookDecision(result, {
      updatedOutput: review.updatedOutput,
      additionalContext: joinContext(
        authorization.additionalContext,
        review.additionalContext,
        review.reason,
      ),
    });
  }
}

function describeCaller(turn: ToolTurn, request: ToolRequest, call: HostToolCall) {
  const { origin, signal } = request;
  return {
    turn,
    signal,
    cwd: call.cwd,
    toolUseId: origin.toolUseId ?? randomUUID(),
    parentToolUseId: origin.parentToolUseId ?? null,
    sessionId: call.sessionId ?? turn.subChatId,
    model: readModel(request),
  };
}

function toHostToolCall(
  context: CapabilityContext,
  turn: ToolTurn,
  {
    callId,
    signal,
    headers,
    forwardedHeaders,
    isRelayCall,
    vzxCliRelay,
    reportProgress,
    origin,
  }: ToolRequest,
): Omit<HostToolCall, 'admitAddress'> {
  const { chatId, subChatId, cwd, catalogContext } = context.agent;
  return {
    chatId,
    subChatId,
    cwd,
    callId,
    turnId: turn.hostTurnId,
    sessionId: origin.sessionId ?? headers.get('x-internal-session-id'),
    visibility: context.getVisibilityContext(),
    approvals: turn.policy.approvals,
    ...catalogContext,
    isRelayCall,
    vzxCliRelay,
    signal,
    headers,
    forwardedHeaders,
    reportProgress,
  };
}

function toUpstreamContext(
  { hostTurnId, chatId, subChatId }: ToolTurn,
  request: ToolRequest,
): UpstreamRequestContext {
  const safetyTag = request.forwardedHeaders?.get('x-dovri-model-safety-tag')?.[0];
  const modelAttribution = { model: readModel(request), safetyTag };
  const query = turnQueries.find(hostTurnId);
  return {
    correlationSource: hostTurnId,
    taskCorrelationSource: chatId,
    modelAttribution,
    agentSession: sha256Hex(subChatId).slice(0, 32),
    ...(query !== undefined && { readQuery: () => query }),
  };
}

function readModel({ origin, forwardedHeaders }: ToolRequest): string | undefined {
  return origin.model ?? forwardedHeaders?.get('x-dovri-model')?.[0];
}

function describeFailure(error: unknown): string {
  const cause = error instanceof Error ? error.cause : undefined;
  return cause instanceof Error ? `${errorMessage(error)}: ${cause.message}` : errorMessage(error);
}
