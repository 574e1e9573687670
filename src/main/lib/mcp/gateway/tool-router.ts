import type { CallToolResult } from '@modelcontextprotocol/server';
import type { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { displayCall } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { parseToolInput } from '#main/lib/host-tools/registry/tool-results.ts';
import {
  type HostToolCall,
  runWithHostMcpToolContext,
} from '#main/lib/host-tools/registry/host-tool-call.ts';
import type { HostToolRequest, ReadInput } from '#main/lib/permissions/host-tool-authorizer.ts';
import { lazyCallToolName } from '#shared/mcp/permission-invocation.ts';
import { completeName, describeUnknown } from '#shared/mcp/similar-names.ts';
import { convertToolInput, withoutUnknownFields } from '#shared/mcp/tool-input.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import {
  projectHostToolDenialToCallToolResult,
  refuseToolCall,
  resolveDisabledDirectToolDenial,
} from './call-control.ts';
import type { CapabilityContext } from './runtime-capabilities.ts';
import { isApplication, type SessionCatalog } from './session-catalog.ts';
import { displayConnectorCall } from './display-calls.ts';
import { describeServer, getToolNames, type ToolRoute } from './tool-registry.ts';

interface Deps {
  builtinTools: Pick<BuiltinToolRegistry, 'callTool' | 'findTool'>;
  pool: Pick<McpClientPool, 'callTool'>;
  catalog: SessionCatalog;
}

/** The tool that a call has been resolved to. */
export interface ToolTarget {
  /** Describes the tool to the authoriser. */
  subject: Pick<
    HostToolRequest,
    | 'toolName'
    | 'aliases'
    | 'isReadOnly'
    | 'isRepeatable'
    | 'isLent'
    | 'usesOwnersAccount'
    | 'isForeign'
    | 'isCommandLine'
    | 'needsSecrets'
    | 'connectorTool'
    | 'displayCall'
    | 'listInput'
    | 'recipient'
    | 'readInput'
  >;
  run: (input: Record<string, unknown>) => Promise<CallToolResult>;
  /** Set if the call is authorised in another form than the tool takes. */
  toToolInput?: (approved: Record<string, unknown>) => Record<string, unknown>;
}

/** A target with the input of the call, in the types that the tool asks for. */
type ResolvedCall = ToolTarget & { input: Record<string, unknown> };

/** What a "query" does, only its text says. */
const readingName = /^(?:find|get|list|read|search)(?![a-z])/;
/** A "get_or_create" or "findOneAndDelete" does more than it begins with. */
const severalActions = /[_-](?:and|or)[_-]|[a-z\d](?:And|Or)[A-Z]/;
/** The first of these words in a tool's name, or else in its description, says what the tool does. */
const verb =
  /(?<![a-z])(?:(?:check|fetch|find|get|list|load|look|query|read|return|search|show|view)|(?<acting>archive|book|buy|cancel|create|delete|drop|email|execute|forward|invite|message|order|pay|post|publish|purchase|remove|reply|send|share|submit|transfer|upload))(?:e?s)?(?![a-z])/i;

type Refusal = { refusal: CallToolResult };

/** Resolves the name that an engine calls to a built-in tool or to an upstream's tool. */
export class ToolRouter {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async resolve(
    context: CapabilityContext,
    name: string,
    call: HostToolCall,
    given?: Record<string, unknown>,
  ): Promise<ResolvedCall | Refusal> {
    const { builtinTools } = this.#deps;
    const tool = await builtinTools.findTool(name, call);
    if (!tool) return this.#resolveUpstreamTool(context, name, call, given ?? {});
    const isShared =
      tool.readsOwnersData === true && context.agent.policy.application !== undefined;
    const readInput = async (written: Record<string, unknown>): Promise<ReadInput> => {
      const parsed = parseToolInput(tool.input, written);
      const input = (await tool.resolveInput?.(parsed, call)) ?? parsed;
      const { needsApproval: rule } = tool;
      const needsApproval = typeof rule === 'function' ? rule(input) : rule;
      return { input, isReadOnly: !needsApproval && !isShared, isRepeatable: !needsApproval };
    };
    const recipient = tool.findRecipient?.(call);
    const { input, ...judged } = given ? await readInput(given) : { input: {} };
    return {
      input,
      subject: {
        toolName: builtinToolPrefix + name,
        aliases: [name],
        ...judged,
        isCommandLine: tool.isCommandLine,
        needsSecrets: tool.needsSecrets,
        usesOwnersAccount: tool.usesOwnersAccount,
        isLent: isShared && call.visibility.requester !== 'owner',
        displayCall: (shown) => displayCall(tool, shown),
        listInput: tool.listInput,
        recipient,
        ...(given && { readInput }),
      },
      run: async (approved) => {
        // The task may have been connected with another conversation while the user was being asked.
        const current = tool.findRecipient?.(call);
        if (current !== recipient) {
          return refuseToolCall(`Nothing was sent, because it would now go to ${current}.`);
        }
        return (await builtinTools.callTool(name, approved, call)) ?? refuseUnknown(name);
      },
    };
  }

  /** Resolves the target of the lazy call tool, which reaches only what the lookup tools can find. */
  async resolveLazy(
    context: CapabilityContext,
    given: string,
    call: HostToolCall,
    input: Record<string, unknown>,
  ): Promise<ResolvedCall | Refusal> {
    if (given === lazyCallToolName) {
      return { refusal: refuseToolCall('There is no tool of that name. Set "toolName".') };
    }
    const { catalog } = this.#deps;
    const entries = await catalog.listDiscoverable(context);
    const names = entries.map(({ adaptorToolName }) => adaptorToolName);
    const name = completeName(given, names);
    if (names.includes(name)) return this.#resolveUpstreamTool(context, name, call, input);
    // The model may know a tool from before it was switched off, and should tell the user why it is gone.
    const { toolRegistry, disabledMap } = catalog.createRequest(context);
    const route = toolRegistry.lookup(name);
    const denial = route && resolveDisabledDirectToolDenial(route, disabledMap);
    return {
      refusal: denial
        ? projectHostToolDenialToCallToolResult(denial)
        : refuseToolCall(describeUnknown('tool', name, names)),
    };
  }

  async #resolveUpstreamTool(
    context: CapabilityContext,
    name: string,
    call: HostToolCall,
    given: Record<string, unknown>,
  ): Promise<ResolvedCall | Refusal> {
    const { signal, cwd, reportProgress } = call;
    const found = await this.#findRoute(context, name);
    if ('refusal' in found) return found;
    const { route, upstream, upstreams } = found;
    const [toolName, ...aliases] = getToolNames(route);
    const { tools, hasTrustedAnnotations } = upstream;
    const connector = describeServer(upstream, upstreams);
    const connectorTool = { connector, name: route.originalToolName };
    const tool = tools.find((known) => known.name === route.originalToolName);
    // Neither a guest nor an application, which gets its agent's answers, may read the owner's mail and files unseen.
    const { application } = context.agent.policy;
    const isOwners =
      call.visibility.requester !== 'guest' &&
      (!application || application.serverName === upstream.name);
    const parse = (input: Record<string, unknown>) =>
      withoutUnknownFields(tool?.inputSchema, convertToolInput(tool?.inputSchema, input));
    const isReadOnly =
      hasTrustedAnnotations === true && tool?.annotations?.readOnlyHint === true && isOwners;
    return {
      input: parse(given),
      subject: {
        toolName,
        aliases,
        isReadOnly,
        isRepeatable: isRepeatableTool(tool, hasTrustedAnnotations),
        isForeign: !hasTrustedAnnotations,
        isLent: !isOwners && call.visibility.requester !== 'owner',
        connectorTool,
        readInput: (changed) => ({ input: parse(changed) }),
        displayCall: (input) => displayConnectorCall(upstream, connectorTool, input),
        listInput: (input) => upstream.listToolInput?.(route.originalToolName, input) ?? input,
      },
      run: async (input) => {
        // The tool may have been switched off, or its connector replaced, while the user was being asked.
        const current = await this.#findRoute(context, name);
        if ('refusal' in current) return current.refusal;
        if (current.upstream !== upstream) return refuseUnknown(name);
        const { executionScope } = context.agent.catalogContext ?? {};
        const options = {
          signal,
          executionScope,
          cwd,
          subChatId: context.agent.subChatId,
          onProgress: reportProgress,
        };
        // Connectors within the application see for which turn they work.
        return runWithHostMcpToolContext(call, () =>
          this.#deps.pool.callTool(context.scope, route, input, options),
        );
      },
    };
  }

  async #findRoute(
    context: CapabilityContext,
    name: string,
  ): Promise<
    { route: ToolRoute; upstream: PoolClient; upstreams: readonly PoolClient[] } | Refusal
  > {
    const { catalog } = this.#deps;
    const request = catalog.createRequest(context);
    const { toolRegistry, upstreams, disabledMap } = request;
    const route = toolRegistry.lookup(name);
    const upstream = upstreams.find((known) => known.name === route?.upstreamName);
    if (!route || !upstream) return { refusal: refuseUnknown(name) };
    const denial = resolveDisabledDirectToolDenial(route, disabledMap);
    if (denial) return { refusal: projectHostToolDenialToCallToolResult(denial) };
    if (isApplication(upstream)) {
      await catalog.assertCurrentAppTool(context, upstream, route.originalToolName);
    } else if (!(await catalog.hasTool(request, upstream, route.originalToolName))) {
      return { refusal: refuseUnknown(name) };
    }
    return { route, upstream, upstreams };
  }
}

/**
 * Only the application's own connectors are believed that a change is harmless, or that a tool only reads whose name says
 * something else. Older ones say nothing at all.
 */
export function isRepeatableTool(
  tool: Pick<PoolClient['tools'][number], 'name' | 'description' | 'annotations'> | undefined,
  hasTrustedAnnotations = false,
): boolean {
  const { name = '', description = '', annotations = {} } = tool ?? {};
  const { readOnlyHint, destructiveHint } = annotations;
  if (hasTrustedAnnotations && destructiveHint === false) return true;
  if (!hasTrustedAnnotations && severalActions.test(name)) return false;
  if (readOnlyHint === undefined && destructiveHint === undefined) return readingName.test(name);
  return readOnlyHint === true && (hasTrustedAnnotations || !isActing(name, description));
}

function isActing(name: string, description: string): boolean {
  const words = name.replaceAll(/(?<=[a-z\d])(?=[A-Z])/g, ' ');
  return (verb.exec(words) ?? verb.exec(description))?.groups!.acting !== undefined;
}

function refuseUnknown(name: string): CallToolResult {
  return refuseToolCall(`There is no tool "${name}".`);
}
