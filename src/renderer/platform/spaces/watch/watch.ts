import type { WatchNotice } from '#shared/spaces/watch.ts';
import type { CollaborationClientError } from './collaboration-client-error.ts';
import type { CollaborationTransport } from './watch-transport.ts';

/** Something that a view shows, and that is read again when it changes. The group of the client reads it. */
export interface Watch {
  readonly kind: 'conversation' | 'window' | 'attention' | 'ask_human';
  readonly disposed: boolean;
  /** Only for an attention watch. */
  reconcileRequired?: (contextId: string) => boolean;
  invalidatedBy: (notice: WatchNotice) => boolean;
  read: (contextId: string, signal: AbortSignal) => Promise<unknown>;
  /** Throws if the result is not what was asked for. */
  validate: (result: unknown, contextId: string) => void;
  apply: (result: unknown, signal: AbortSignal) => void;
  /** Tells the view that it may show something old. */
  fail: (error: CollaborationClientError) => void;
  /** Has everything read again, for example because the view has noticed a gap. */
  notifyResume: () => void;
  dispose: () => void;
}

/** What a watch needs of its client. */
export interface WatchClient {
  readonly transport: CollaborationTransport;
  bounded: <Result>(
    read: (signal: AbortSignal) => Promise<Result>,
    signal: AbortSignal,
  ) => Promise<Result>;
  removeWatch: (watch: Watch) => void;
  resumeWatches: () => void;
}
