import type { Dispose } from '#shared/async/disposable.ts';

/** The identity under which an embedded application is mounted. It ends with a sign-out or a change of identity. */
export interface MountLease {
  readonly id: string;
  isCurrent: () => boolean;
  /** Runs an operation for the identity. Throws "IDENTITY_SCOPE_STALE" if the lease has ended before or meanwhile. */
  invoke: <Result>(operation: () => Promise<Result> | Result) => Promise<Result>;
  /** Registers something for the identity. Throws "IDENTITY_SCOPE_STALE" if the lease has ended. */
  run: <Result>(register: () => Result) => Result;
  /** Calls back once, also if the lease has already ended. */
  onRevoke: (callback: () => void) => Dispose;
}

/** Answers one method that the application's page calls. */
export type BridgeHandler = (params: unknown) => unknown;
export type BridgeHandlers = Record<string, BridgeHandler>;

export interface EmbeddedAppActivation {
  /** What the guest loads. */
  url: string;
  /** The unpacked bundle, if we serve the pages ourselves. */
  directory?: string;
  handlers: BridgeHandlers;
  lease: MountLease;
}
