import { randomUUID } from 'node:crypto';
import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { serveFrameAddress } from '#main/lib/files/viewing/enclosing-page.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  MCP_APP_FAILED_MESSAGE,
  MCP_APP_PATH,
  MCP_APP_ROUTE_ID_QUERY_PARAM,
  MCP_APP_SCHEME,
  MCP_APP_SERVER_QUERY_PARAM,
} from '#shared/embedded-apps/mcp-app-frames.ts';
import {
  MCP_APP_TRACE_QUERY_PARAM,
  redactMcpAppLogDetails,
} from '#shared/embedded-apps/mcp-app-diagnostics.ts';
import { buildLegacyMcpAppCsp } from './content-policy.ts';
import { observeMcpAppResource } from './diagnostics.ts';
import { injectMcpAppScripts } from './document-scripts.ts';
import type { FrameRoute, FrameRoutes } from './frame-routes.ts';
import { type HtmlResource, resolveLegacyMcpAppHtmlResource } from './html-resource.ts';
import { resolveMcpAppRuntimeHttpError } from './http-answers.ts';

interface Deps {
  routes: FrameRoutes;
  /** Reads the view's resource from its server. */
  readView: (route: FrameRoute, signal: AbortSignal) => Promise<unknown>;
  log: CategoryLogger;
}

const readTimeoutMs = 30_000;
/** The document has an origin of its own, which no page of the application shares. */
const sandbox = 'allow-scripts allow-same-origin allow-forms';

export function getDocumentAddress({ loadId, routeId, serverName }: FrameRoute): string {
  const query = new URLSearchParams({
    [MCP_APP_SERVER_QUERY_PARAM]: serverName,
    [MCP_APP_TRACE_QUERY_PARAM]: randomUUID(),
    [MCP_APP_ROUTE_ID_QUERY_PARAM]: routeId,
  });
  return `${MCP_APP_SCHEME}://${loadId}${MCP_APP_PATH}?${query}`;
}

/** Serves the documents of views, each on its own origin. */
export class McpAppDocumentServer {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async serve(request: Request): Promise<Response> {
    if (request.method !== 'GET') return answer(405, 'Method not allowed', { allow: 'GET' });
    const enclosingPage = serveFrameAddress(request, sandbox);
    if (enclosingPage) return enclosingPage;
    const address = new URL(request.url);
    const route = this.#findRoute(address);
    if (!route) return answer(404, 'Not found');
    const observation = observeMcpAppResource(address, this.#deps.log);
    const response = await this.#serveDocument(route, observation);
    observation.finish(response.status);
    return response;
  }

  async #serveDocument(
    route: FrameRoute,
    observation: ReturnType<typeof observeMcpAppResource>,
  ): Promise<Response> {
    try {
      const { text, _meta: meta } = await runWithChatIdentityScope(route.scope, () =>
        this.#readDocument(route),
      );
      return answer(200, injectMcpAppScripts(observation.prepare(text)), {
        'content-type': 'text/html; charset=utf-8',
        'content-security-policy': `${buildLegacyMcpAppCsp(meta)} sandbox ${sandbox}`,
        'x-dns-prefetch-control': 'off',
      });
    } catch (error) {
      observation.fail(error);
      const { serverName: server } = route;
      const details = redactMcpAppLogDetails({ server, error });
      this.#deps.log.warn('Failed to serve an MCP App', details);
      const { status, message } = resolveMcpAppRuntimeHttpError(error);
      return answer(status, describeFailure(message), {
        'content-type': 'text/html; charset=utf-8',
        'content-security-policy':
          "default-src 'none'; script-src 'unsafe-inline'; sandbox allow-scripts allow-same-origin",
      });
    }
  }

  #findRoute({ host, pathname, searchParams }: URL): FrameRoute | undefined {
    const route = this.#deps.routes.find(searchParams.get(MCP_APP_ROUTE_ID_QUERY_PARAM) ?? '');
    const isOwn =
      pathname === MCP_APP_PATH &&
      route?.loadId === host &&
      route.serverName === searchParams.get(MCP_APP_SERVER_QUERY_PARAM);
    return isOwn ? route : undefined;
  }

  async #readDocument(route: FrameRoute): Promise<HtmlResource> {
    const { scope, resourceUri, signal } = route;
    assertLocalIdentityScope(scope);
    const read = (limited: AbortSignal) => this.#deps.readView(route, limited);
    const result = await withDeadline(readTimeoutMs, read, { signal, what: 'Reading the view' });
    assertLocalIdentityScope(scope);
    const resource = resolveLegacyMcpAppHtmlResource(result, resourceUri);
    if (!resource) throw new Error('The view is empty');
    return resource;
  }
}

/** The page cannot see the status of a frame's document, so the document reports the failure itself. */
function describeFailure(message: string): string {
  const report = JSON.stringify({ type: MCP_APP_FAILED_MESSAGE, message }).replaceAll(
    '<',
    '\\u003c',
  );
  return `<!doctype html><title>Unavailable</title><script>parent.postMessage(${report}, '*')</script>`;
}

function answer(status: number, body: string, headers: Record<string, string> = {}): Response {
  return new Response(body, {
    status,
    headers: {
      'content-type': 'text/plain; charset=utf-8',
      'cache-control': 'no-store',
      ...headers,
    },
  });
}
