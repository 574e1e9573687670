import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorCode } from '#shared/errors.ts';
import { BUSINESS_DASHBOARD_ID } from '#shared/dashboards/business-dashboard.ts';
import { DASHBOARD_REGISTRY_DIRECTORY } from '#main/lib/dashboards/storage/layout.ts';
import { LocalDashboardRepository } from '#main/lib/dashboards/storage/repository.ts';
import type { DashboardItem } from '#main/lib/dashboards/storage/types.ts';
import { ECOMMERCE_SESSION_NAMESPACE } from '#main/lib/industry-editions/ecommerce.ts';

/** The data that all accounts shared, from which one identity takes what is its own. */
export interface BusinessMigrationContext {
  source: { sdkRoot: string; userData: string };
  signal: AbortSignal;
  /** The dashboards that the user has selected. */
  extensionIds: readonly string[];
}

/** A folder to copy into one of the identity's resource directories. */
export interface ResourceCopyItem {
  from: string;
  resource: 'brand-dna' | 'reference-kits' | 'dashboards';
  /** The place inside the resource directory, if it is not that itself. */
  relativeTarget?: string;
  /** Names in `from` that stay behind. */
  exclude?: string[];
  skipUnreadableEntries?: boolean;
}

export async function planBrandMigration({
  source,
  signal,
}: BusinessMigrationContext): Promise<ResourceCopyItem[]> {
  signal.throwIfAborted();
  const current = path.join(source.sdkRoot, 'brand-dna');
  // One that cannot be listed now may still be copied in part.
  const hasContent = await readdir(current).then(
    (names) => names.length > 0,
    (error: unknown) => errorCode(error) !== 'ENOENT',
  );
  signal.throwIfAborted();
  const earlier = path.join(source.userData, 'profile-data/zevudazevud/brand-dna');
  return [
    {
      from: hasContent ? current : earlier,
      resource: 'brand-dna',
      skipUnreadableEntries: true,
    },
  ];
}

export async function planReferenceKitMigration({
  source,
  signal,
}: BusinessMigrationContext): Promise<ResourceCopyItem[]> {
  signal.throwIfAborted();
  const from = path.join(source.sdkRoot, 'reference-kits');
  const isMissing = await lstat(from).then(
    () => false,
    (error: unknown) => errorCode(error) === 'ENOENT',
  );
  signal.throwIfAborted();
  if (isMissing) return [];
  return [{ from, resource: 'reference-kits', exclude: ['.staging'], skipUnreadableEntries: true }];
}

/** Plans the copy of the selected dashboards with their records. */
export async function planDashboardMigration(
  context: BusinessMigrationContext,
): Promise<ResourceCopyItem[]> {
  const { source, signal, extensionIds } = context;
  const selected = (await readMigrationDashboards(context))
    .map(({ id }) => id)
    .filter((id) => extensionIds.includes(id));
  if (selected.length === 0) return [];
  const root = path.join(source.sdkRoot, 'dashboards');
  const folders = selected.map((id): ResourceCopyItem => {
    return { from: path.join(root, id), resource: 'dashboards', relativeTarget: id };
  });
  const registry = path.join(root, DASHBOARD_REGISTRY_DIRECTORY);
  const names = await readdir(registry).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  });
  signal.throwIfAborted();
  const records = new Set(selected.map((id) => `${id}.json`));
  const exclude = names.filter((name) => !records.has(name)).sort();
  if (exclude.length === names.length) return folders;
  const relativeTarget = DASHBOARD_REGISTRY_DIRECTORY;
  return [...folders, { from: registry, resource: 'dashboards', relativeTarget, exclude }];
}

/** Lists the dashboards from which the user selects, with the tasks that go with each. */
export async function listDashboardMigrationItems(
  context: Pick<BusinessMigrationContext, 'source' | 'signal'>,
) {
  const items = await readMigrationDashboards(context);
  return {
    sessionNamespace: ECOMMERCE_SESSION_NAMESPACE,
    label: { default: 'Business dashboard', zhHans: '经营看板', zhHant: '經營看板' },
    sidebarTabId: BUSINESS_DASHBOARD_ID,
    items: items.map(({ id, name, updatedAt, createdAt, chatId, subChatId, scheduledTaskId }) => ({
      id,
      title: name,
      updatedAt: Date.parse(updatedAt ?? createdAt),
      memberChatIds: withoutNulls([chatId, subChatId]),
      memberTaskIds: withoutNulls([scheduledTaskId]),
    })),
  };
}

async function readMigrationDashboards({
  source,
  signal,
}: Pick<BusinessMigrationContext, 'source' | 'signal'>): Promise<DashboardItem[]> {
  signal.throwIfAborted();
  const repository = new LocalDashboardRepository({
    root: path.join(source.sdkRoot, 'dashboards'),
    assertActive: () => signal.throwIfAborted(),
    isReadOnly: true,
    log: createCategoryLogger('Dashboards'),
  });
  const items = await repository.list();
  signal.throwIfAborted();
  return items;
}

function withoutNulls(ids: readonly (string | null)[]): string[] {
  return [...new Set(ids.filter((id) => id !== null))];
}
