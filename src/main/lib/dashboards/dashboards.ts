import {
  assertLocalIdentityScope,
  requireChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { getChatRow, getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import type { CronService } from '#main/lib/scheduled-tasks/cron-service.ts';
import { getScheduledTasks } from '#main/lib/scheduled-tasks/scheduled-tasks.ts';
import { parseCronPayload } from '#main/lib/scheduled-tasks/payload.ts';
import { serviceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { parseSchedule } from '#shared/scheduled-tasks/schedule.ts';
import { ECOMMERCE_SESSION_NAMESPACE } from '#main/lib/industry-editions/ecommerce.ts';
import { DashboardService, type FoundConversation } from './dashboard-service.ts';
import { DashboardPreviewServer } from './preview-server.ts';
import type { RefreshTask } from './refresh-task.ts';
import { DashboardError } from './storage/errors.ts';
import { getDashboardRepository } from './storage/repository.ts';
import type { DashboardConversation, DashboardRepository } from './storage/types.ts';

export interface Dashboards {
  repository: DashboardRepository;
  service: DashboardService;
  preview: DashboardPreviewServer;
  getCronService: () => Promise<CronService>;
}

const instances = new WeakMap<DashboardRepository, Dashboards>();

/** Returns the dashboards of an identity for its window. Throws "disabled" while the application quits. */
export function getInstance(scope = requireChatIdentityScope()): Dashboards {
  if (serviceRegistry.isShuttingDown) throw new DashboardError('disabled');
  const repository = getDashboardRepository(scope);
  let instance = instances.get(repository);
  if (!instance) {
    const isEnabled = (): boolean =>
      AppProfile.sessionNamespace === ECOMMERCE_SESSION_NAMESPACE && isUsable(scope);
    instance = {
      repository,
      getCronService,
      service: createService(repository, scope, isEnabled),
      preview: new DashboardPreviewServer({
        repository,
        isEnabled,
        getRuntimeGeneration: () => AppProfile.runtimeGeneration,
      }),
    };
    instances.set(repository, instance);
  }
  return instance;
}

/** An agent's turn, which goes on while the user works in another edition. */
export interface DashboardTurn {
  signal: AbortSignal;
  sessionNamespace: string | undefined;
}

/** Returns the dashboards for one turn of an agent. Throws "disabled" if that may not use them. */
export function getDashboardAgentService(
  { signal, sessionNamespace }: DashboardTurn,
  isCurrent: () => boolean,
  scope = requireChatIdentityScope(),
): Pick<Dashboards, 'repository' | 'service'> {
  const repository = getDashboardRepository(scope);
  const isEnabled = (): boolean =>
    !signal.aborted &&
    sessionNamespace === ECOMMERCE_SESSION_NAMESPACE &&
    isCurrent() &&
    isUsable(scope);
  if (!isEnabled()) throw new DashboardError('disabled');
  return { repository, service: createService(repository, scope, isEnabled) };
}

function isUsable(scope: LocalIdentityScope): boolean {
  if (serviceRegistry.isShuttingDown) return false;
  try {
    assertLocalIdentityScope(scope);
    return true;
  } catch {
    return false;
  }
}

function createService(
  repository: DashboardRepository,
  scope: LocalIdentityScope,
  isEnabled: () => boolean,
): DashboardService {
  const findTask = async (taskId: string) => {
    await getCronService();
    const { cronScheduler } = getScheduledTasks();
    return runWithChatIdentityScope(scope, () => cronScheduler.tasks.find(taskId));
  };
  return new DashboardService({
    repository,
    isEnabled,
    async getTask(taskId): Promise<RefreshTask | undefined> {
      const task = await findTask(taskId);
      if (task?.sessionNamespace !== ECOMMERCE_SESSION_NAMESPACE) return undefined;
      const { message = '', cwd } = parseCronPayload(task.payload) ?? {};
      const { id, sessionNamespace, enabled } = task;
      const schedule = parseSchedule(task.schedule) ?? null;
      const directories = cwd ? [cwd] : [];
      return { id, sessionNamespace, enabled, schedule, message, directories };
    },
    async getTaskConversation(taskId): Promise<DashboardConversation | undefined> {
      const { sourceChatId, sourceSubChatId } = (await findTask(taskId)) ?? {};
      return sourceChatId
        ? { chatId: sourceChatId, subChatId: sourceSubChatId ?? null }
        : undefined;
    },
    getConversation: async (chatId, subChatId) =>
      runWithChatIdentityScope(scope, () => findConversation(chatId, subChatId)),
  });
}

async function getCronService(): Promise<CronService> {
  const { cronScheduler, cronService } = getScheduledTasks();
  await cronScheduler.started;
  return cronService;
}

function findConversation(chatId: string, subChatId: string | null): FoundConversation | undefined {
  const chat = getChatRow(chatId);
  if (!chat || chat.deletedAt) return undefined;
  if (subChatId !== null && getSubChatById(subChatId)?.chatId !== chatId) return undefined;
  return { chatId, subChatId, isArchived: chat.archivedAt !== null };
}
