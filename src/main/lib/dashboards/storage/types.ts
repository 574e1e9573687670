import type { DashboardContent } from '#shared/dashboards/content.ts';
import type {
  DashboardSettings,
  DashboardSettingsCommand,
} from '#shared/dashboards/dashboard-id.ts';

/** A conversation in which a dashboard is shown. */
export interface DashboardConversation {
  chatId: string;
  subChatId: string | null;
}

/** What the application knows about a dashboard folder. */
export interface DashboardItem {
  id: string;
  name: string;
  /** Counts the changes of what the application records about the dashboard. It never goes back. */
  revision: number;
  /** "unavailable" is a folder that the application knows and whose content cannot be read. */
  status: 'ready' | 'unavailable' | 'deleted';
  createdAt: string;
  /** The time of the latest snapshot. Null unless the dashboard is ready. */
  updatedAt: string | null;
  chatId: string | null;
  subChatId: string | null;
  tags: string[];
  scheduledTaskId: string | null;
  /** The content that the conversation received last, as `DashboardArtifact.fingerprint` gives it. */
  deliveredFingerprint: string | null;
  /** Changes with the manifest. `assertCurrent` compares it. */
  manifestFingerprint: string | null;
}

/** Identifies the state of a dashboard that somebody has seen. */
export interface DashboardObservation {
  id: string;
  fingerprint: string;
  revision: number;
}

/** The published files of a dashboard. */
export interface DashboardArtifact {
  /**
   * The page of the dashboard's own, relative to its folder, or null if the application draws its data.
   */
  entryPath: string | null;
  updatedAt: string;
  /** Changes with every published file. */
  fingerprint: string;
}

export interface DashboardPreview {
  entryPath: string | null;
  updatedAt: string;
  /** Changes when a published file is replaced, and costs no reading. */
  statFingerprint: string;
  coverImage: string | null;
  coverContentUpdatedAt: string | null;
  hasCoverContentUpdatedAt: boolean;
}

/**
 * The dashboards of one identity. Every failure is a `DashboardError` with the code "invalidArtifact", "readFailed",
 * "notFound" or "conflict".
 */
export interface DashboardRepository {
  readonly root: string;
  /** Returns the folder of a dashboard, whether or not it exists. */
  directory(id: string): string;
  /** Throws once the identity is no longer active. */
  assertActive(): void;
  /** Runs the work while nobody else reads or changes these dashboards. Transactions and operations can be nested. */
  transaction<Result>(work: () => Promise<Result>): Promise<Result>;

  /** Returns the dashboards that are not deleted, in no order. One that fails is logged and left out. */
  list(): Promise<DashboardItem[]>;
  get(id: string): Promise<DashboardItem>;
  /** Throws "conflict" if the dashboard has changed since the item was read. */
  assertCurrent(item: DashboardItem): Promise<void>;
  assertObserved(observation: DashboardObservation): void;

  /** Returns what the latest snapshot shows, or undefined for a dashboard with a page of its own. */
  content(item: DashboardItem): Promise<DashboardContent | undefined>;
  artifact(id: string): Promise<DashboardArtifact>;
  previewArtifact(id: string): Promise<DashboardPreview>;
  listArtifact(item: DashboardItem): Promise<DashboardPreview>;

  settings(id: string): Promise<DashboardSettings>;
  updateSetting(
    id: string,
    command: DashboardSettingsCommand,
    beforeWrite?: () => void,
  ): Promise<DashboardSettings>;

  /**
   * Records the conversation that has received the content with the `fingerprint`. If the content was the same when a
   * change was prepared, the dashboard stays with the conversation that it has.
   */
  rememberContext(
    item: DashboardItem,
    conversation: DashboardConversation,
    guard: () => void,
    fingerprint: string,
    preparedFingerprint?: string,
  ): Promise<DashboardItem>;
  /** Records the scheduled task that refreshes the dashboard, or null for none. */
  attachTask(item: DashboardItem, taskId: string | null, guard: () => void): Promise<DashboardItem>;
  /** Deletes the dashboard and everything that belongs to it. A crash meanwhile does not bring it back. */
  remove(id: string, guard: () => void): Promise<void>;
  isReadyForThumbnail(id: string): Promise<boolean>;
}

/**
 * What agents may do with dashboards. `id` may be written without hyphens or in braces. `dir` and `out` are absolute,
 * and lie in one of the guard's `workspaces`.
 */
export type DashboardStorageOperation =
  | { operation: 'list' }
  /** With an `id`, which only the application may choose, a dashboard keeps the one that it had elsewhere. */
  | { operation: 'create'; dir: string; id?: string }
  | { operation: 'status'; id: string }
  | { operation: 'update'; id: string; dir: string; expectedVersion: number }
  | { operation: 'mountTask'; id: string; taskId: string; expectedVersion: number }
  | { operation: 'unmountTask'; id: string; expectedVersion: number }
  | { operation: 'fetch'; id: string; out: string };

export interface DashboardStorageGuard {
  /** Set if only folders with a page of their own may be published, whose data no refresh takes for instructions. */
  needsOwnPage?: boolean;
  /** The dashboards root of the identity. */
  root: string;
  /** Throws once the identity that started the operation is no longer active. */
  assertActive: () => void;
  /** The folders that may hold `dir` and `out`: that of the task, or a temporary one of the caller's own. */
  workspaces: readonly string[];
}

export type DashboardStorageCode =
  | 'invalid_dashboard_id'
  | 'not_found'
  | 'invalid_registry'
  | 'invalid_artifact'
  | 'artifact_limit_exceeded'
  | 'client_task_binding_unconfirmed'
  | 'version_conflict'
  | 'invalid_output';

export interface DashboardStorageFailure {
  ok: false;
  error: { code: DashboardStorageCode; message: string; recoverable: boolean };
}

/** What the storage operations record about a dashboard, besides its folder. */
export interface DashboardRegistryRecord {
  id: string;
  /** Counts publications and changes of the task. An update names the version that it is based on. */
  version: number;
  scheduled_task_id?: string | null;
  [field: string]: unknown;
}

export interface DashboardPublication {
  ok: true;
  dashboard_id: string;
  version: number;
  name: string;
  updated_at: string;
}

interface TaskBinding {
  ok: true;
  /** Present if that task was mounted already. */
  status?: 'no_change';
  dashboard_id: string;
  scheduled_task_id: string | null;
  version: number;
}

interface FetchedDashboard {
  ok: true;
  dashboard_id: string;
  version: number;
  duxo_content_path: string;
  out: string;
  inventory: { path: string; size: number }[];
}

interface DashboardResults {
  list: { ok: true; data: { id: string; version: number; name: string; updated_at: string }[] };
  create: DashboardPublication;
  update: DashboardPublication;
  status: { ok: true; data: DashboardRegistryRecord & { path: string } };
  mountTask: TaskBinding;
  unmountTask: TaskBinding;
  fetch: FetchedDashboard;
}

/** Expected failures are returned, for the agent to read. */
export type DashboardStorageResult<Name extends DashboardStorageOperation['operation']> =
  | DashboardResults[Name]
  | DashboardStorageFailure;
