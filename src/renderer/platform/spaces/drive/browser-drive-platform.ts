import type { QueryClient } from '@tanstack/react-query';
import { useEffect, useLayoutEffect, useMemo, useState } from 'react';
import type { DriveCollection, DriveEntry } from '#shared/spaces/drive.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { SpaceRequest } from '../use-space-request.ts';
import { createSpaceDriveApi, type SpaceDriveApi } from './drive-api.ts';
import { openSpaceDriveEntry } from './open-entry.ts';

/** A folder that the page shows. Without an id it is known by its path alone, as when the user goes up to it. */
export type OpenFolder = Pick<DriveEntry, 'path'> & Partial<Pick<DriveEntry, 'id'>>;

export const outermostFolder: OpenFolder = { path: '/' };

/** What the screen that shows a drive provides. */
export interface BrowserDriveHost {
  configuration: { spaceId: string; collection: DriveCollection };
  request: SpaceRequest;
  preview: (entry: DriveEntry) => void;
  save: (context: SpaceDriveContext, id: string) => Promise<void>;
}

interface PlatformDeps {
  configuration: BrowserDriveHost['configuration'];
  queryClient: QueryClient;
  sessionKey: string;
  readIdentity: () => { scope: SpaceScope; sessionKey: string };
  request: SpaceRequest;
  preview: (entry: DriveEntry) => void;
  save: BrowserDriveHost['save'];
  openExternal: (url: string) => Promise<void>;
}

/** A drive that is open on a page, with what the page has read of it. */
export class BrowserDrivePlatform {
  readonly drive: SpaceDriveApi;
  readonly #deps: PlatformDeps;
  readonly #closed = new AbortController();

  constructor(deps: PlatformDeps) {
    this.#deps = deps;
    this.drive = createSpaceDriveApi(deps.request, this.#closed.signal);
  }

  /** Begins the cache keys of everything that is read from the drive. */
  get queryKey(): readonly unknown[] {
    return ['collaboration-space', 'drive', this.#deps.sessionKey];
  }

  /** Returns the context of a call. Fails once the page works for another account. */
  get context(): SpaceDriveContext {
    const { readIdentity, sessionKey, configuration } = this.#deps;
    const identity = readIdentity();
    if (identity.sessionKey !== sessionKey) throw new Error('The drive belongs to another session');
    return { scope: identity.scope, ...configuration };
  }

  /** Shows an entry in the application, or opens it outside: a link in the browser, a file as a saved copy. */
  open(entry: DriveEntry, { isOutside = false } = {}): Promise<void> {
    const { save, openExternal, preview } = this.#deps;
    const deps = { drive: this.drive, save, openExternal };
    return openSpaceDriveEntry(deps, this.context, entry, isOutside, preview);
  }

  /**
   * Returns where a folder is now, because another member may have moved it. Call it before adding to the folder: the drive
   * would create a missing one again. Throws "not_found" if the folder was deleted.
   */
  async locate({ id, path }: OpenFolder): Promise<string> {
    if (path === outermostFolder.path) return path;
    const { drive, context } = this;
    return (await (id ? drive.statById(context, id) : drive.stat(context, path))).path;
  }

  /** Reads again what the page shows of the drive. */
  reload(): Promise<void> {
    return this.#deps.queryClient.invalidateQueries({ queryKey: this.queryKey });
  }

  /** Ends all requests, and removes what they have read from the page. */
  dispose(): void {
    this.#closed.abort();
    this.#deps.queryClient.removeQueries({ queryKey: this.queryKey });
  }
}

interface PlatformOptions {
  /** Identifies the account, its sign-in and the space. */
  sessionKey: string;
  queryClient: QueryClient;
  host?: BrowserDriveHost;
  scope: SpaceScope;
  openExternal: (url: string) => Promise<void>;
}

/** Returns the open drive of a session, or undefined without a host. It closes with the last component that shows it. */
export function useBrowserDrivePlatform(
  options: PlatformOptions,
): BrowserDrivePlatform | undefined {
  const [latest] = useState(() => ({ options }));
  useLayoutEffect(() => {
    Object.assign(latest, { options });
  });
  const { sessionKey, queryClient, host } = options;
  const hasHost = host !== undefined;
  const platform = useMemo(() => {
    if (!hasHost) return undefined;
    const currentHost = (): BrowserDriveHost => {
      const current = latest.options.host;
      if (!current) throw new Error('Browser Drive is unavailable');
      return current;
    };
    return new BrowserDrivePlatform({
      configuration: latest.options.host!.configuration,
      queryClient,
      sessionKey,
      readIdentity: () => ({ scope: latest.options.scope, sessionKey: latest.options.sessionKey }),
      request: async (request, signal) => currentHost().request(request, signal),
      preview: (entry) => currentHost().preview(entry),
      save: async (context, id) => currentHost().save(context, id),
      openExternal: (url) => latest.options.openExternal(url),
    });
  }, [hasHost, latest, queryClient, sessionKey]);

  useEffect(() => {
    if (!platform) return undefined;
    mounted.add(platform);
    return () => {
      mounted.delete(platform);
      // A component that is mounted again in the same task keeps its drive.
      queueMicrotask(() => {
        if (!mounted.has(platform)) platform.dispose();
      });
    };
  }, [platform]);
  return platform;
}

const mounted = new Set<BrowserDrivePlatform>();
