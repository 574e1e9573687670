import { randomUUID } from 'node:crypto';
import type { CallToolResult } from '@modelcontextprotocol/server';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { joinContext } from '#main/lib/permissions/hooks/hook-decision.ts';
import type {
  HostToolAuthorizer,
  HostToolRequest,
} from '#main/lib/permissions/host-tool-authorizer.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CallOrigin } from '#shared/mcp/call-origin.ts';
import {
  lazyCallToolName,
  resolveHostMcpPermissionInvocation,
} from '#shared/mcp/permission-invocation.ts';
import { runWithUpstreamRequestContext } from '../upstream/request-context.ts';
import { acquireHostMcpExecutionAbortScope } from './abort-scope.ts';
import {
  applyHostMcpHookDecision,
  applyHostMcpToolDenialControl,
  type HostMcpConfirmationLeaseRegistry,
  projectHostToolDenialToCallToolResult,
  refuseToolCall,
} from './call-control.ts';
import { findLookupHandler } from './lazy-tools.ts';
import type { CapabilityContext, ToolTurn } from './runtime-capabilities.ts';
import type { SessionCatalog } from './session-catalog.ts';
import type { ToolRouter, ToolTarget } from './tool-router.ts';

interface Deps {
  router: ToolRouter;
  catalog: Pick<SessionCatalog, 'listDiscoverable'>;
  authorizer: Pick<HostToolAuthorizer, 'authorize' | 'reviewResult'>;
  confirmationLeases: HostMcpConfirmationLeaseRegistry;
  log: CategoryLogger;
}

/** A `tools/call` request, from either endpoint. */
export interface ToolRequest extends Pick<
  HostToolCall,
  'callId' | 'signal' | 'headers' | 'isRelayCall' | 'reportProgress'
> {
  name: string;
  input: Record<string, unknown>;
  origin: CallOrigin;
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
    const { signal } = scope;
    try {
      return await context.runWithContext(signal, () =>
        runWithUpstreamRequestContext(toUpstreamContext(turn, request), () =>
          this.#route(context, turn, { ...request, signal }),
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
    const { router, catalog } = this.#deps;
    const { name, input, origin, signal } = request;
    const lookUp = findLookupHandler(name);
    if (lookUp) return lookUp(input, await catalog.listDiscoverable(context));

    const call = toHostToolCall(context, turn, request);
    const isLazy = name === lazyCallToolName;
    const invocation = isLazy ? resolveHostMcpPermissionInvocation(name, input) : undefined;
    const target = invocation
      ? await router.resolveLazy(context, invocation.toolName, call)
      : await router.resolve(context, name, call);
    if ('refusal' in target) return target.refusal;
    return this.#runWithLease(target, {
      ...target.subject,
      turn,
      signal,
      cwd: call.cwd,
      input: invocation?.toolInput ?? input,
      toolUseId: origin.toolUseId ?? randomUUID(),
      parentToolUseId: origin.parentToolUseId ?? null,
      sessionId: call.sessionId ?? turn.subChatId,
      model: readModel(request),
    });
  }

  async #runWithLease(target: ToolTarget, request: HostToolRequest): Promise<CallToolResult> {
    const { chatId: sourceChatId, subChatId } = request.turn;
    const { toolName } = request;
    const lease = this.#deps.confirmationLeases.acquire({ toolName, sourceChatId, subChatId });
    if ('denial' in lease) return projectHostToolDenialToCallToolResult(lease.denial);
    try {
      return await this.#runAuthorized(target, request);
    } finally {
      lease.release();
    }
  }

  async #runAuthorized(target: ToolTarget, request: HostToolRequest): Promise<CallToolResult> {
    const { authorizer } = this.#deps;
    const authorization = await authorizer.authorize(request);
    if ('denial' in authorization) {
      applyHostMcpToolDenialControl(request, authorization.denial);
      return projectHostToolDenialToCallToolResult(authorization.denial);
    }
    request.signal.throwIfAborted();
    const { input } = authorization;
    const result = await target.run(input);
    const review = await authorizer.reviewResult({ ...request, input }, result);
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

function toHostToolCall(
  context: CapabilityContext,
  turn: ToolTurn,
  { callId, signal, headers, isRelayCall, reportProgress, origin }: ToolRequest,
): HostToolCall {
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
    signal,
    headers,
    reportProgress,
  };
}

function toUpstreamContext({ hostTurnId, chatId }: ToolTurn, request: ToolRequest) {
  const safetyTag = request.headers.get('x-dovri-model-safety-tag');
  const modelAttribution = { model: readModel(request), safetyTag };
  return { correlationSource: hostTurnId, taskCorrelationSource: chatId, modelAttribution };
}

function readModel({ origin, headers }: ToolRequest): string | undefined {
  return origin.model ?? headers.get('x-dovri-model');
}

function describeFailure(error: unknown): string {
  const cause = error instanceof Error ? error.cause : undefined;
  return cause instanceof Error ? `${errorMessage(error)}: ${cause.message}` : errorMessage(error);
}
