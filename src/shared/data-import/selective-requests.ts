import * as z from 'zod/mini';
import type { LocalizedText } from '../profile/product.ts';

/** What the user assigns to accounts. Extensions are things like dashboards. */
export const selectiveCategories = ['chats', 'tasks', 'extensions'] as const;
export type SelectiveCategory = (typeof selectiveCategories)[number];

/** How many items a page of the list has. */
export const selectivePageSize = 50;

const previewId = z.string();
const targetRef = z.string();

const filters = z.object({
  keyword: z.string().check(z.maxLength(200)),
  projectId: z.nullable(z.string()),
  /** Milliseconds since the epoch. */
  from: z.nullable(z.number()),
  to: z.nullable(z.number()),
});
export type SelectiveFilters = z.infer<typeof filters>;

export const selectiveRequestSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('status') }),
  z.object({ kind: z.literal('open'), afterCleanup: z.optional(z.boolean()) }),
  /** Without `discardDraft`, the next "open" continues with the same assignments. */
  z.object({ kind: z.literal('cancel'), previewId, discardDraft: z.boolean() }),
  z.object({ kind: z.literal('default'), previewId, targetRef }),
  z.object({
    kind: z.literal('page'),
    previewId,
    category: z.enum(['all', ...selectiveCategories]),
    offset: z.int().check(z.minimum(0)),
    filters,
    /** Only items that this target receives. */
    targetRef: z.nullable(targetRef),
  }),
  z.object({
    kind: z.literal('assign'),
    previewId,
    items: z
      .array(z.object({ category: z.enum(selectiveCategories), id: z.string() }))
      .check(z.maxLength(1000)),
    /** Null gives the items back to the default target. */
    targetRef: z.nullable(targetRef),
  }),
  z.object({ kind: z.literal('review'), previewId }),
  z.object({ kind: z.literal('confirm'), previewId }),
  z.object({ kind: z.literal('cancel_attempt'), jobId: z.string() }),
]);
export type SelectiveRequest = z.infer<typeof selectiveRequestSchema>;

export type SelectiveReply =
  | { kind: 'status'; status: SelectiveStatus }
  | { kind: 'preview'; view: SelectivePreviewView }
  | { kind: 'assignment-page'; page: SelectivePage }
  | { kind: 'review'; confirmation: SelectiveConfirmation }
  /** The last attempt is still being cleaned up. Ask once more with `afterCleanup`. */
  | { kind: 'retry_open' }
  | { kind: 'error'; code: string; task?: SelectiveBlockingTask };

/** The task that has to end before a migration can start. */
export interface SelectiveBlockingTask {
  chatId: string;
  name: string | null;
}

export interface SelectiveStatus {
  /** Whether there is old data that can be moved. */
  available: boolean;
  /** Whether the account has postponed the migration. */
  deferred: boolean;
  running: boolean;
  /** Grows with every change. */
  sequence: number;
  state: 'unavailable' | 'pending' | 'preparing' | 'failed' | 'cancelled' | 'succeeded';
  /** Why the last attempt failed. */
  error: string | null;
  ready: boolean;
  jobId?: string;
  canCancel?: boolean;
  /** How many of the items have been prepared. */
  progress?: { done: number; total: number };
}

export interface SelectiveCounts {
  chats: number;
  tasks: number;
  extensions: number;
}

export interface SelectiveTarget {
  targetRef: string;
  kind: 'personal' | 'organization';
  /** Null for the personal account. */
  organizationName: string | null;
  /** Whether this is the account that is signed in. */
  isCurrent: boolean;
}

/** The items of one mode of the application. */
export interface SelectiveGroup {
  sessionNamespace: string;
  label: LocalizedText;
  counts: SelectiveCounts;
}

/** What a target receives. */
export interface SelectiveShare extends SelectiveCounts {
  targetRef: string;
  groups: ({ sessionNamespace: string } & SelectiveCounts)[];
}

export interface SelectivePreviewView {
  previewId: string;
  targets: SelectiveTarget[];
  /** Receives everything that is not assigned. Null until the user has chosen one. */
  defaultTargetRef: string | null;
  counts: SelectiveCounts;
  /** Empty if the application has only one mode. */
  groups: SelectiveGroup[];
  /** What kind of thing the extensions are, if there are any. */
  extensionLabel: LocalizedText | null;
  distribution: SelectiveShare[];
  projects: { id: string; name: string }[];
}

export interface SelectiveItem {
  category: SelectiveCategory;
  id: string;
  name: string | null;
  updatedAt: number | null;
  projectId: string | null;
  projectName: string | null;
  archived: boolean;
  deleted: boolean;
  /** The target that receives the item, also if only by default. */
  targetRef: string | null;
  /** The session namespace, if there are groups. */
  group?: string;
  /** The following exist for extensions only. */
  label?: LocalizedText;
  sidebarTabId?: string;
  linkedItemCount?: number;
}

export interface SelectivePage {
  items: SelectiveItem[];
  offset: number;
  total: number;
  view: SelectivePreviewView;
}

export interface SelectiveConfirmation {
  view: SelectivePreviewView;
  /** How many accounts receive a copy of the memory. */
  memoryCopies: number;
  distribution: (SelectiveShare & { archivedChats: number; deletedTasks: number })[];
}

/** How the page of a main window says that it works after a start on migrated data. */
export const legacyReadyRequestSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('begin') }),
  z.object({ kind: z.literal('acknowledge'), challenge: z.string() }),
]);
export type LegacyReadyRequest = z.infer<typeof legacyReadyRequestSchema>;

export interface SelectiveMigrationRequests {
  'selective-migration:request': (request: SelectiveRequest) => SelectiveReply;
  /** Returns the challenge to acknowledge, or null if nobody waits for it. */
  'selective-migration:legacy-ready': (request: LegacyReadyRequest) => { challenge: string } | null;
}

export interface SelectiveMigrationEvents {
  'selective-migration:changed': SelectiveStatus;
}
