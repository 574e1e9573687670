import {
  MCP_APP_PATH,
  MCP_APP_ROUTE_ID_QUERY_PARAM,
  MCP_APP_SERVER_QUERY_PARAM,
} from '#shared/embedded-apps/mcp-app-frames.ts';
import type { EmbeddedFrame, Page, SiteStorage } from '#platform/shell/api.ts';

/** The sites that the frames of a view show signed in. */
export interface SignOnPolicy {
  policyId: string;
  origins: ReadonlySet<string>;
  /** The addresses at which the sessions begin. */
  sessions: readonly string[];
  /** How long an established session serves the views that open later. Without it, each one begins a new session. */
  reuseMs?: number;
}

/** The view that contains signed-in frames. */
export interface AuthenticatedFrameRoute {
  key: string;
  routeId: string;
  serverName: string;
  sessionId: string;
  page: Page;
  policy: SignOnPolicy;
  storage: SiteStorage;
  authGeneration: number;
  /** Set for the view of an application, which is found by its frame instead of its address. */
  declaredSource?: {
    isCurrent: () => boolean;
    isFrame: (frame: EmbeddedFrame) => boolean;
  };
}

export interface RecoveryNotification {
  recoveryId: string;
  diagnosticId: string;
  policyId: string;
  sourceOrigin: string;
  state: 'recovering' | 'recovered' | 'failed';
  errorCode?: string;
  retryAfterMs?: number;
}

/** Holds the routes of all views whose frames may be signed in. */
export class AuthenticatedFrameRoutes {
  readonly #routes = new Map<string, AuthenticatedFrameRoute>();

  add(route: AuthenticatedFrameRoute): void {
    this.#routes.set(route.key, route);
  }

  all(): AuthenticatedFrameRoute[] {
    return Array.from(this.#routes.values());
  }

  isRegistered(route: AuthenticatedFrameRoute): boolean {
    return this.#routes.get(route.key) === route;
  }

  release(route: AuthenticatedFrameRoute): void {
    if (this.isRegistered(route)) this.#routes.delete(route.key);
  }

  clear(): void {
    this.#routes.clear();
  }

  /** Returns the routes that the page declares for a frame. */
  declaredFor(page: Page, frame: EmbeddedFrame): AuthenticatedFrameRoute[] {
    return this.all().filter((it) => it.page === page && it.declaredSource?.isFrame(frame));
  }

  find(page: Page, routeId: string, origin: string): AuthenticatedFrameRoute | undefined {
    return this.all().find(
      (it) => it.page === page && it.routeId === routeId && it.policy.origins.has(origin),
    );
  }
}

/** Returns the route of the view that contains a frame, if its policy covers the origin that the frame loads. */
export function findAuthenticatedFrameRoute(
  frame: EmbeddedFrame,
  page: Page,
  origin: string,
  routes: AuthenticatedFrameRoutes,
): AuthenticatedFrameRoute | undefined {
  for (let ancestor = frame.parent; ancestor && !ancestor.isGone; ancestor = ancestor.parent) {
    const declared = routes.declaredFor(page, ancestor);
    if (declared.length > 0) {
      return declared.find(
        ({ policy, declaredSource }) => policy.origins.has(origin) && declaredSource!.isCurrent(),
      );
    }
    const view = readViewAddress(ancestor.url);
    if (!view) continue;
    const route = routes.find(page, view.routeId, origin);
    return route && !route.declaredSource && route.serverName === view.serverName
      ? route
      : undefined;
  }
  return undefined;
}

/** Returns the frame in which the page shows the view, if it still does. */
export function findRouteFrame(route: AuthenticatedFrameRoute): EmbeddedFrame | undefined {
  const { page, routeId, serverName, declaredSource } = route;
  const frames = page.embeddedFrames().filter(({ isGone }) => !isGone);
  if (declaredSource)
    return declaredSource.isCurrent() ? frames.find(declaredSource.isFrame) : undefined;
  return frames.find(({ url }) => {
    const view = readViewAddress(url);
    return view?.routeId === routeId && view.serverName === serverName;
  });
}

function readViewAddress(address: string): { routeId: string; serverName: string } | undefined {
  const url = URL.parse(address);
  if (url?.pathname !== MCP_APP_PATH) return undefined;
  const routeId = url.searchParams.get(MCP_APP_ROUTE_ID_QUERY_PARAM);
  const serverName = url.searchParams.get(MCP_APP_SERVER_QUERY_PARAM);
  return routeId && serverName ? { routeId, serverName } : undefined;
}
