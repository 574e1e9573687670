import { randomBytes } from 'node:crypto';
import type { ReadResourceResult } from '@modelcontextprotocol/client';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { PoolClient } from '../servers/pool-client.ts';

/** The file that a view of an application shows. Its owner knows where the file is, and the view does not. */
export interface ViewedFile {
  /** Throws once the view may no longer read the file. */
  assertCurrent: () => void;
  /** Returns what the application's tools are told about the file, as metadata of each call. */
  getRequestMeta: () => Promise<Record<string, unknown>>;
  read: (uri: string, signal: AbortSignal) => Promise<ReadResourceResult>;
}

/** The view that a frame shows. It exists from the moment the page asks for the frame until it releases it. */
export interface FrameRoute {
  routeId: string;
  /** Names the origin of the frame's document. No two frames share one. */
  loadId: string;
  scope: LocalIdentityScope;
  chatId: string;
  subChatId: string;
  toolCallId: string;
  serverName: string;
  resourceUri: string;
  /** Set for the view of an application. An update replaces the client, and ends the view. */
  application?: PoolClient;
  /** Set for the view of a connector. A changed configuration, or another connector of that name, ends the view. */
  connector?: PoolClient['identityBinding'];
  file?: ViewedFile;
  /** Aborts when the frame is released. */
  signal: AbortSignal;
}

/** A page that was reloaded has not released its frames, so the oldest ones make room. */
const maxRoutes = 256;

/** Holds the routes of the frames that are open in all windows. */
export class FrameRoutes {
  readonly #routes = new Map<string, { route: FrameRoute; controller: AbortController }>();

  register(view: Omit<FrameRoute, 'routeId' | 'loadId' | 'signal'>): FrameRoute {
    const [oldest] = this.#routes.keys();
    if (this.#routes.size >= maxRoutes && oldest !== undefined) this.release(oldest);
    const controller = new AbortController();
    const { signal } = controller;
    const route = { ...view, routeId: createId(), loadId: createId(), signal };
    this.#routes.set(route.routeId, { route, controller });
    return route;
  }

  find(routeId: string): FrameRoute | undefined {
    return this.#routes.get(routeId)?.route;
  }

  /** Aborts the view's requests. Releasing an unknown route does nothing. */
  release(routeId: string): void {
    this.#routes.get(routeId)?.controller.abort();
    this.#routes.delete(routeId);
  }
}

const createId = (): string => randomBytes(16).toString('hex');
