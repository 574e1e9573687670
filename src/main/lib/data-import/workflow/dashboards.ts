import { guardCurrentIdentity } from '#main/auth/identity/scope.ts';
import { attach, folderSetting } from '#main/lib/dashboards/refreshes.ts';
import { executeDashboardStorage } from '#main/lib/dashboards/storage/execute-storage.ts';
import { getDashboardRepository } from '#main/lib/dashboards/storage/repository.ts';
import type { DashboardSettings } from '#shared/dashboards/dashboard-id.ts';
import type { ImportTargets } from './types.ts';

/** A dashboard in the application's own format. It keeps its id, by which conversations and schedules name it. */
export interface ImportedDashboard {
  id: string;
  name: string;
  /** Its folder in the source. */
  directory: string;
  settings: DashboardSettings;
  /** The conversation that shows it. */
  chatSourceKey: string | null;
  subChatSourceKey: string | null;
}

/** Copies a dashboard, unless it is here. */
export async function importDashboard(
  { id, directory, settings, chatSourceKey, subChatSourceKey }: ImportedDashboard,
  targets: Pick<ImportTargets, 'chat' | 'subChat'>,
): Promise<void> {
  if (await hasDashboard(id)) return;
  const repository = getDashboardRepository();
  const assertActive = guardCurrentIdentity();
  const created = await executeDashboardStorage(
    { operation: 'create', id, dir: directory },
    { root: repository.root, assertActive, workspaces: [directory] },
  );
  if (!created.ok) throw new Error(created.error.message);
  for (const [key, value] of Object.entries(settings)) {
    // The files have moved with the conversation.
    if (key !== folderSetting) await repository.updateSetting(id, { operation: 'set', key, value });
  }
  const chatId = chatSourceKey === null ? undefined : targets.chat(chatSourceKey);
  if (chatId === undefined) return;
  const subChatId = (subChatSourceKey !== null && targets.subChat(subChatSourceKey)) || null;
  const { fingerprint } = await repository.artifact(id);
  const item = await repository.get(id);
  await repository.rememberContext(item, { chatId, subChatId }, assertActive, fingerprint);
}

export async function hasDashboard(id: string): Promise<boolean> {
  return (await getDashboardRepository().list()).some((dashboard) => dashboard.id === id);
}

/** Records the schedule that refreshes a dashboard. */
export async function connectSchedule(dashboardId: string, taskId: string): Promise<void> {
  await attach({ repository: getDashboardRepository() }, dashboardId, taskId);
}
