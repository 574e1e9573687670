import {
  type CallToolResult,
  type ReadResourceResult,
  specTypeSchemas,
  type Tool,
} from '@modelcontextprotocol/client';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorToolPolicy } from '../../gateway/tool-catalog.ts';
import { isToolVisibleToMcpApp } from '../../gateway/tool-visibility.ts';
import type { McpClientPool } from '../../servers/client-pool.ts';
import { readResourceUri } from '../../servers/execution-scope.ts';
import type { PoolClient } from '../../servers/pool-client.ts';
import { type McpAppRequest, type RevocableMcpAppRequests, revoked } from './revocable-requests.ts';
import { assertMatches } from './tool-result-check.ts';

/** What binds a view to the tool result that opened it. */
export interface PublishedPresentation {
  resourceUri: string;
  serverName: string;
  sourceDigest: string;
  schemaDigest: string;
  connectorId: string;
}

export interface PresentationContext {
  presentation: PublishedPresentation;
  gatewayUrl: string;
  tools: readonly Tool[];
  /** Returns whether the gateway binding that was read for this context still holds. */
  checkCurrentPublishedRead: () => boolean;
}

interface Deps {
  pool: Pick<McpClientPool, 'callTool' | 'readResource'>;
  requests: Pick<RevocableMcpAppRequests, 'runRevocableMcpAppRequest'>;
  /** Resolves a request from the stored tool result and the connector of this moment. */
  resolvePresentation: (request: McpAppRequest) => Promise<PresentationContext | undefined>;
  readToolPolicy: (scope: LocalIdentityScope, client: PoolClient) => ConnectorToolPolicy;
}

const maxArgumentBytes = 256 * 1024;

/** Serves the views that connectors publish through the product's gateway. */
export class McpAppService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readPublishedMcpAppResource(
    request: McpAppRequest & { uri: string },
  ): Promise<{ success: true; contents: ReadResourceResult['contents'] }> {
    const { pool, requests } = this.#deps;
    const { uri } = request;
    return requests.runRevocableMcpAppRequest(request, async (signal) => {
      const first = await this.#resolve(request);
      const { resourceUri, serverName } = first.presentation;
      if (uri !== resourceUri) throw new CodedError('RESOURCE_INVALID');
      let current = first;
      const assertCurrent = async (): Promise<void> => {
        if (!current.checkCurrentPublishedRead()) current = await this.#resolve(request, first);
      };
      const result = await pool.readResource(requireChatIdentityScope(), serverName, uri, {
        signal,
        source: 'mcp_app',
        mcpAppRead: { resourceUri, publishedKelvaroGatewayUrl: first.gatewayUrl, assertCurrent },
      });
      await this.#resolve(request, first);
      const checked = specTypeSchemas.ReadResourceResult['~standard'].validate(result);
      const isValid = !(checked instanceof Promise) && !checked.issues;
      if (!isValid || !result.contents.some((content) => content.uri === uri)) {
        throw new CodedError('RESOURCE_INVALID');
      }
      return { success: true, contents: result.contents };
    });
  }

  callMcpAppTool(request: McpAppRequest & { toolName: string }): Promise<CallToolResult> {
    const { pool, requests } = this.#deps;
    return requests.runRevocableMcpAppRequest(request, async (signal) => {
      const first = await this.#resolve(request);
      const tool = first.tools.find(({ name }) => name === request.toolName);
      if (!tool || !isToolVisibleToMcpApp(tool)) throw new CodedError('RESOURCE_INVALID');
      const input = structuredClone(request.arguments ?? {});
      if (Buffer.byteLength(JSON.stringify(input)) > maxArgumentBytes) {
        throw new CodedError('SCHEMA_MISMATCH');
      }
      assertMatches(input, tool.inputSchema);
      const route = {
        upstreamName: first.presentation.serverName,
        originalToolName: tool.name,
      };
      const result = await pool.callTool(requireChatIdentityScope(), route, input, {
        signal,
        source: 'mcp_app',
        mcpAppToolGatewayUrl: first.gatewayUrl,
      });
      await this.#resolve(request, first);
      return result;
    });
  }

  /** Returns the connector's tools in use, and those among them that open a view. */
  async listPublishedMcpAppTools(
    client: PoolClient,
  ): Promise<{ primary: Tool[]; interactive: Tool[] }> {
    const policy = this.#deps.readToolPolicy(requireChatIdentityScope(), client);
    const [upstream] = policy.upstreams;
    if (!upstream || upstream.runtimePolicy?.isAvailable?.() === false) {
      return { primary: [], interactive: [] };
    }
    const switchedOff = policy.disabledMap.get(upstream.name) ?? [];
    const allowed = (await upstream.getAllowedTools?.()) ?? upstream.tools;
    const offered = allowed.filter(({ name }) => !switchedOff.includes(name));
    const primary = offered.filter(
      ({ name }) => offered.filter((other) => other.name === name).length === 1,
    );
    const interactive = primary.filter(({ _meta: meta }) => {
      const uri = readResourceUri(meta);
      return typeof uri === 'string' && uri.startsWith('ui://');
    });
    return { primary, interactive };
  }

  /** Throws `REVOKED` if there is no presentation, or if it differs from the first one. */
  async #resolve(
    request: McpAppRequest,
    first?: PresentationContext,
  ): Promise<PresentationContext> {
    const context = await this.#deps.resolvePresentation(request);
    if (!context) throw revoked();
    const isSame =
      !first ||
      (context.gatewayUrl === first.gatewayUrl &&
        (['resourceUri', 'sourceDigest', 'schemaDigest', 'connectorId'] as const).every(
          (field) => context.presentation[field] === first.presentation[field],
        ));
    if (!isSame) throw revoked();
    return context;
  }
}
