import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import type { SidebarSortChange } from '#shared/sidebar/sidebar-requests.ts';
import type { TaskSortMode } from '#shared/sidebar/task-order.ts';

/** The current version of both documents. */
export const SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION = 2;
/** Older versions kept pins in several scopes. They are all folded into this one. */
export const SIDEBAR_DEFAULT_PIN_SCOPE_ID = 'default';

export interface PinBucket {
  pinnedTaskIds: string[];
  /** The manual order of the pinned tasks. */
  order: string[];
  /** The manual order of the whole Pinned section, as entry ids of tasks and projects. */
  entryOrder: string[];
}

/** The stored sort modes, task orders and task pins of one identity. */
export interface SidebarTaskLayout {
  schemaVersion: number;
  revision: number;
  preferences: SidebarSortChange['preferences'];
  orders: { recent: string[]; projects: Record<string, string[]> };
  /** The bucket is absent until pins have been initialised. */
  pinnedByScope: { [SIDEBAR_DEFAULT_PIN_SCOPE_ID]?: PinBucket };
}

/** The stored order and pins of one identity's projects, for all namespaces. */
export interface LocalProjectOrder {
  schemaVersion: number;
  revision: number;
  manualOrder: string[];
  pinnedProjectIds: string[];
}

const ids = z
  .array(z.unknown())
  .catch([])
  .transform((list) => unique(list.filter((id) => typeof id === 'string')));
const revision = z.int().min(0).catch(0);
const sortMode = z.enum(['manual', 'recency', 'created', 'name']);
const pinnedSortMode = z.enum(['recency', 'manual']).catch('recency');

/** Returns a current document for any stored value. Whatever is unusable takes its default. */
export function normalizeSidebarTaskLayout(
  value: unknown,
  fallbackMode: TaskSortMode = 'recency',
): SidebarTaskLayout {
  const stored = isKnownDocument(value) ? value : {};
  const preferences = toRecord(stored.preferences);
  const modeOf = (section: 'projects' | 'recent'): TaskSortMode =>
    sortMode.catch(fallbackMode).parse(preferences[stored.schemaVersion === 1 ? 'tasks' : section]);
  return {
    schemaVersion: SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION,
    revision: revision.parse(stored.revision),
    preferences: {
      pinned: pinnedSortMode.parse(preferences.pinned),
      projects: modeOf('projects'),
      recent: modeOf('recent'),
    },
    orders: normalizeOrders(stored.orders),
    pinnedByScope: normalizePinnedScopes(stored.pinnedByScope),
  };
}

export function normalizeLocalProjectOrderSetting(value: unknown): LocalProjectOrder {
  const stored = isKnownDocument(value) ? value : {};
  return {
    schemaVersion: SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION,
    revision: revision.parse(stored.revision),
    manualOrder: ids.parse(stored.schemaVersion === 1 ? stored.projectIds : stored.manualOrder),
    pinnedProjectIds: ids.parse(stored.pinnedProjectIds),
  };
}

export function isKnownDocument(value: unknown): value is Record<string, unknown> {
  const version = toRecord(value).schemaVersion;
  return version === 1 || version === SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION;
}

/** Returns whether a newer version of the application wrote the document, which must then not be overwritten. */
export function isFromNewerVersion(value: unknown): boolean {
  return Number(toRecord(value).schemaVersion) > SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION;
}

export function listStoredPinScopes(value: unknown): string[] {
  return Object.keys(toRecord(toRecord(value).pinnedByScope));
}

function normalizeOrders(value: unknown): SidebarTaskLayout['orders'] {
  const { recent, projects } = toRecord(value);
  return {
    recent: ids.parse(recent),
    projects: z.record(z.string(), ids).catch({}).parse(projects),
  };
}

/** Merges all scopes into the default one. Its own pins come first, then those of the others by scope id. */
function normalizePinnedScopes(value: unknown): SidebarTaskLayout['pinnedByScope'] {
  const { [SIDEBAR_DEFAULT_PIN_SCOPE_ID]: own, '': _unnamed, ...others } = toRecord(value);
  const scopes = Object.keys(others).toSorted();
  const buckets = [own, ...scopes.map((scope) => others[scope])].map(toRecord);
  const merge = (list: keyof PinBucket): string[] =>
    unique(buckets.flatMap((bucket) => ids.parse(bucket[list])));
  const merged = {
    pinnedTaskIds: merge('pinnedTaskIds'),
    order: merge('order'),
    entryOrder: merge('entryOrder'),
  };
  const isInitialized = isRecord(own) || Object.values(merged).some((list) => list.length > 0);
  return isInitialized ? { [SIDEBAR_DEFAULT_PIN_SCOPE_ID]: merged } : {};
}

function toRecord(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

function unique(list: readonly string[]): string[] {
  return [...new Set(list)];
}
