import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import {
  fromSidebarPinnedTaskEntryId,
  toSidebarPinnedTaskEntryId,
} from '#shared/sidebar/pinned-entries.ts';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';

/** Of both documents. */
export const SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION = 2;
/** Older versions had pins of several scopes; they are folded into this one. */
const SIDEBAR_DEFAULT_PIN_SCOPE_ID = 'default';

const ids = z
  .array(z.unknown())
  .catch([])
  .transform((list) => unique(list.filter((id) => typeof id === 'string')));
const version = z.int().min(1).max(SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION);
const revision = z.int().min(0).catch(0);
const sortMode = z.enum(['manual', 'recency', 'created', 'name']).optional().catch(undefined);

const pinBucketSchema = z
  .object({ pinnedTaskIds: ids, order: ids, entryOrder: ids })
  .catch({ pinnedTaskIds: [], order: [], entryOrder: [] });

const taskLayoutSchema = z.object({
  schemaVersion: version,
  revision,
  preferences: z
    .object({
      pinned: z.enum(['recency', 'manual']).catch('recency'),
      projects: sortMode,
      recent: sortMode,
      /** In version 1, for both. */
      tasks: sortMode,
    })
    .catch({ pinned: 'recency' }),
  orders: z
    .object({ recent: ids, projects: z.record(z.string(), ids).catch({}) })
    .catch({ recent: [], projects: {} }),
  pinnedByScope: z.record(z.string(), pinBucketSchema).catch({}),
});

const projectOrderSchema = z.object({
  schemaVersion: version,
  revision,
  manualOrder: ids,
  /** In version 1, the manual order. */
  projectIds: ids,
  pinnedProjectIds: ids,
});

type PinBucket = z.infer<typeof pinBucketSchema>;
type TaskLayout = z.infer<typeof taskLayoutSchema>;
type ProjectOrder = z.infer<typeof projectOrderSchema>;

/** What cannot be read counts as not there. */
export function normalizeSidebarTaskLayout(value: unknown): TaskLayout {
  const empty = { schemaVersion: SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION };
  return taskLayoutSchema.safeParse(value).data ?? taskLayoutSchema.parse(empty);
}

export function normalizeLocalProjectOrderSetting(value: unknown): ProjectOrder {
  const empty = { schemaVersion: SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION };
  return projectOrderSchema.safeParse(value).data ?? projectOrderSchema.parse(empty);
}

/** A newer version has written it, so it must stay as it is. */
export function isFromNewerVersion(value: unknown): boolean {
  return isRecord(value) && Number(value.schemaVersion) > SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION;
}

export function toSidebarLayout(tasks: TaskLayout, projects: ProjectOrder): SidebarLayout {
  const { pinned, tasks: both = 'recency', ...modes } = tasks.preferences;
  const pins = normalizePinnedScopes(tasks.pinnedByScope);
  return {
    // Neither of them ever goes back, so the sum names one state of both.
    revision: tasks.revision + projects.revision,
    sort: { pinned, projects: modes.projects ?? both, recent: modes.recent ?? both },
    pinnedTaskIds: pins.pinnedTaskIds,
    pinnedProjectIds: projects.pinnedProjectIds,
    orders: {
      pinned: unique([...pins.entryOrder, ...pins.order.map(toSidebarPinnedTaskEntryId)]),
      projects: unique([...projects.manualOrder, ...projects.projectIds]),
      recent: tasks.orders.recent,
      tasks: tasks.orders.projects,
    },
  };
}

/** What each document says of the layout, by the setting in which it is stored. */
export function toLayoutDocuments(layout: SidebarLayout) {
  const { sort, pinnedTaskIds, pinnedProjectIds, orders } = layout;
  const order = orders.pinned.flatMap((entryId) => fromSidebarPinnedTaskEntryId(entryId) ?? []);
  return {
    sidebarTaskLayout: {
      preferences: sort,
      orders: { recent: orders.recent, projects: orders.tasks },
      pinnedByScope: {
        [SIDEBAR_DEFAULT_PIN_SCOPE_ID]: { pinnedTaskIds, order, entryOrder: orders.pinned },
      },
    },
    sidebarProjectOrder: { manualOrder: orders.projects, pinnedProjectIds },
  };
}

/** The lists of the default scope first, then those of the others. */
function normalizePinnedScopes({
  [SIDEBAR_DEFAULT_PIN_SCOPE_ID]: first,
  ...others
}: TaskLayout['pinnedByScope']): PinBucket {
  const rest = Object.keys(others)
    .toSorted()
    .map((scope) => others[scope]);
  const buckets = [first, ...rest].filter((bucket) => bucket !== undefined);
  return {
    pinnedTaskIds: unique(buckets.flatMap(({ pinnedTaskIds }) => pinnedTaskIds)),
    order: unique(buckets.flatMap(({ order }) => order)),
    entryOrder: unique(buckets.flatMap(({ entryOrder }) => entryOrder)),
  };
}

function unique(list: readonly string[]): string[] {
  return [...new Set(list)];
}
