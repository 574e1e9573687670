import type { DemoSessionChoice, DemoSessionReceipt, DemoSessionTarget } from './receipt.ts';

export type { DemoSessionChoice, DemoSessionReceipt, DemoSessionTarget } from './receipt.ts';

export interface TaskPackageUrl {
  kind: 'url';
  url: string;
}

/** Where a package of tasks comes from. */
export type TaskPackageOrigin = TaskPackageUrl | { kind: 'file'; path: string };

/** What the promotion service says about a package. Packages are refused unless both match. */
export interface TaskPackageIntegrity {
  /** In bytes. */
  size: number;
  sha256: string;
}

export interface TaskPackageImportOptions {
  /** Called before each step. It throws to stop the import. */
  beforeImport: () => void;
  /** Imports under a captured copy of the current account. */
  independentIdentity?: boolean;
  /** Required for an address that is not encrypted. */
  expectedIntegrity?: TaskPackageIntegrity;
  /** Names a package that was downloaded ahead. */
  prefetchKey?: string;
  /** Moves the tasks in time, so that the last of them has just ended. */
  endsNow?: boolean;
  reportDownloadProgress?: (progress: { receivedBytes: number; totalBytes?: number }) => void;
  signal?: AbortSignal;
}

export interface ImportedTarget {
  sourceChatKey: string;
  sourceSubChatKey: string;
  chatId: string;
  subChatId: string;
}

/** What the promotion needs of the demo tasks. `assertCurrent` throws once the promotion or the identity has changed. */
export interface DemoTasks {
  prefetchTaskPackage: (
    prefetchKey: string,
    origin: TaskPackageUrl,
    integrity: TaskPackageIntegrity,
    assertCurrent: () => void,
  ) => Promise<void>;
  importTaskPackage: (
    origin: TaskPackageUrl,
    options: TaskPackageImportOptions,
  ) => Promise<{ targets: ImportedTarget[] }>;
  readReceipt: (key: string) => DemoSessionReceipt | undefined;
  /** Stores the receipt of an import, once for each key, and announces its tasks. */
  importDemoSessions: (
    key: string,
    choice: DemoSessionChoice,
    assertCurrent: () => void,
    targets: DemoSessionTarget[],
  ) => Promise<DemoSessionReceipt>;
  /**
   * Runs the qualification probe if one is due, and has its outcome reported. Resolves with the receipt afterwards. Call it
   * again until `replay.probeExecution.reported` is true.
   */
  qualify: (request: {
    key: string;
    campaignId: string;
    casePrompt: string;
    assertCurrent: () => void;
  }) => Promise<DemoSessionReceipt>;
}
