import type { InstallationRecord } from '../store/installation-record.ts';

/** What the code of an application learns when it runs for the first time. */
export interface InitializationRequest {
  /** Stays the same if the initialisation is repeated after a crash. */
  readonly requestId: string;
  readonly version: string;
}

/**
 * The running side of installed applications, as far as their installation needs it. To quiesce, stop or forget an
 * application that the host does not know does nothing.
 */
export interface InstalledAppHost {
  /**
   * Makes an application known, with its tools and views. Its code need not run yet. Throws `APP_PROJECTION_DEFERRED`
   * while connectors are suspended; `AppPackageLifecycle.reconcile` then tries again.
   */
  discoverInstalled: (record: InstallationRecord, signal?: AbortSignal) => Promise<void>;
  /** Runs the code that an application has for its installation, if any. */
  initializeInstalled: (
    record: InstallationRecord,
    request: InitializationRequest,
    signal?: AbortSignal,
  ) => Promise<void>;
  /** Starts the code of a discovered application. */
  ensureInstalled: (record: InstallationRecord) => Promise<void>;
  /** Admits no new work for the application. */
  quiesceInstalled: (
    appId: string,
    options: { readonly revokeQueuedInputs: boolean },
  ) => Promise<void>;
  /** Ends the code of an application. */
  stopInstalled: (appId: string, reason: string) => Promise<void>;
  /** Removes the application from everything that shows or uses it. */
  forgetInstalled: (appId: string) => Promise<void>;
  /** Tells that the application was replaced while it was not running, so that its open files can be reopened. */
  recordStartupUpdate?: (baseline: InstallationRecord, record: InstallationRecord) => void;
}
