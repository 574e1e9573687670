import { type QueryClient, useQuery, useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { PanelChat } from '#renderer/platform/workbench/panel/panel-types.ts';
import type {
  BrowserDownload,
  BrowserResult,
  InAppBrowserSessionSnapshot,
  SessionReleasedNotice,
} from '#shared/in-app-browser/records.ts';
import {
  getInAppBrowserSessionRef,
  type InAppBrowserSessionRef,
} from '#shared/in-app-browser/session-ref.ts';

/** The pages that belong to one conversation, or to a task in the background. */
export class BrowserSession {
  readonly session: InAppBrowserSessionRef;
  readonly rpc: RpcApi['inAppBrowser'];
  readonly #queries: QueryClient;

  constructor(session: InAppBrowserSessionRef, rpc: RpcApi, queries: QueryClient) {
    this.session = session;
    this.rpc = rpc.inAppBrowser;
    this.#queries = queries;
  }

  /** Takes over the result of an operation, and returns it. */
  async apply<Result extends BrowserResult>(operation: Promise<Result>): Promise<Result> {
    const result = await operation;
    if (result.ok) this.receive(result.snapshot);
    return result;
  }

  /** Runs an operation whose failure has no place of its own on the screen. */
  run(operation: Promise<BrowserResult>): void {
    this.apply(operation).then((result) => {
      if (!result.ok) showErrorToast(new Error(result.message));
    }, showErrorToast);
  }

  receive(snapshot: InAppBrowserSessionSnapshot): void {
    const key = this.rpc.query.queryKey({ session: getInAppBrowserSessionRef(snapshot) });
    // Without a screen that shows the session, nothing keeps its state up to date.
    if (this.#queries.getQueryState(key)) this.#queries.setQueryData(key, { ok: true, snapshot });
  }

  receiveDownload(download: BrowserDownload): void {
    const session = getInAppBrowserSessionRef(download);
    const key = this.rpc.listDownloads.queryKey({ session });
    this.#queries.setQueryData(key, (known: BrowserDownload[] = []) => {
      const index = known.findIndex(({ downloadId }) => downloadId === download.downloadId);
      return index < 0 ? [...known, download] : known.with(index, download);
    });
  }

  /** Reads a session again after the main process has closed it. */
  reset(released: SessionReleasedNotice): void {
    const session = getInAppBrowserSessionRef(released);
    const queryKey = this.rpc.query.queryKey({ session });
    this.#queries.resetQueries({ queryKey }).catch(showErrorToast);
  }
}

/** A task in the background has its own id in place of a conversation's. */
export function useBrowserSession(
  subChatId: string,
  { cloudScope: scope }: Pick<PanelChat, 'cloudScope'> = {},
): BrowserSession {
  const rpc = useRpc();
  const queries = useQueryClient();
  return useMemo(() => {
    const session: InAppBrowserSessionRef = scope
      ? { cloudSource: { kind: 'cloud', scope, taskId: subChatId } }
      : { subChatId };
    return new BrowserSession(session, rpc, queries);
  }, [subChatId, scope, rpc, queries]);
}

/** Returns the session's pages. The events of the companion keep them up to date. */
export function useBrowserPages({ rpc, session }: BrowserSession) {
  return useQuery({
    ...rpc.query.queryOptions({ session }),
    staleTime: Infinity,
    gcTime: 0,
    structuralSharing: keepNewer,
  });
}

/** A reply may arrive after an event that is newer. */
function keepNewer(known: unknown, received: unknown): unknown {
  const [before, after] = [known, received] as [BrowserResult | undefined, BrowserResult];
  if (!before?.ok || !after.ok) return after;
  const [{ snapshot: old }, { snapshot: next }] = [before, after];
  const isOlder =
    old.identityGeneration === next.identityGeneration && old.revision > next.revision;
  return isOlder ? before : after;
}
