import {
  DASHBOARD_PAGE_SIZE,
  type DashboardCursor,
  type DashboardOrder,
  type DashboardPage,
  type DashboardView,
} from '#shared/dashboards/records.ts';
import { dashboardIdSchema } from '#shared/dashboards/dashboard-id.ts';
import { type RefreshTask, targetsDashboard } from './refresh-task.ts';
import { DashboardError } from './storage/errors.ts';
import type {
  DashboardArtifact,
  DashboardConversation,
  DashboardItem,
  DashboardPreview,
  DashboardRepository,
} from './storage/types.ts';

export interface FoundConversation extends DashboardConversation {
  isArchived: boolean;
}

interface Deps {
  repository: DashboardRepository;
  /** Returns whether dashboards may be used now: in their edition, by the same identity, until the application quits. */
  isEnabled: () => boolean;
  getTask: (taskId: string) => Promise<RefreshTask | undefined>;
  /** Returns the conversation in which the task was set up. */
  getTaskConversation: (taskId: string) => Promise<DashboardConversation | undefined>;
  getConversation: (
    chatId: string,
    subChatId: string | null,
  ) => Promise<FoundConversation | undefined>;
}

export interface ContentChangePreparation {
  id: string;
  artifactFingerprint: string;
  source: DashboardConversation | null;
}

/** The conversation that wants to show a dashboard. A scheduled run delivers to the one that the dashboard has. */
export interface ShowingConversation extends DashboardConversation {
  isScheduledRun?: boolean;
}

export interface DashboardDetail<Artifact = Pick<DashboardPreview, 'entryPath' | 'updatedAt'>> {
  item: DashboardItem;
  directory: string;
  conversation: FoundConversation | null;
  conversationStatus: 'available' | 'missing' | 'none';
  artifact: Artifact | null;
}

type IsCurrent = () => boolean;
const always: IsCurrent = () => true;

/** Lists the dashboards of one identity, shows them in conversations and guards what agents change about them. */
export class DashboardService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws "disabled" if dashboards may not be used now. */
  assertEnabled(): void {
    this.#check();
  }

  async read({
    sort = 'newest',
    cursor = null,
  }: { sort?: DashboardOrder; cursor?: DashboardCursor | null } = {}): Promise<DashboardPage> {
    this.#check();
    const direction = sort === 'newest' ? -1 : 1;
    const compare = (a: DashboardCursor, b: DashboardCursor): number =>
      direction * (compareText(a.createdAt, b.createdAt) || compareText(a.id, b.id));
    const items = (await this.#deps.repository.list()).toSorted(compare);
    const rest = cursor ? items.filter((item) => compare(item, cursor) > 0) : items;
    const shown = rest.slice(0, DASHBOARD_PAGE_SIZE);
    const dashboards = await Promise.all(shown.map((item) => this.view(item)));
    this.#check();
    const last = rest.length > shown.length ? shown.at(-1) : undefined;
    const nextCursor = last ? { id: last.id, createdAt: last.createdAt } : null;
    return { dashboards, total: items.length, nextCursor, presets: [], createPreset: null };
  }

  /** Call this before an agent replaces the content, and pass the result to `show` afterwards. */
  prepareContentChange(id: string, isCurrent = always): Promise<ContentChangePreparation> {
    const { repository } = this.#deps;
    return repository.transaction(async () => {
      this.#check(isCurrent);
      const item = await this.#getReady(id);
      const { fingerprint } = await repository.artifact(id);
      await repository.assertCurrent(item);
      this.#check(isCurrent);
      return { id, artifactFingerprint: fingerprint, source: sourceOf(item) };
    });
  }

  /** Records the conversation that receives the dashboard, and returns what it shows. */
  show(
    id: string,
    conversation: ShowingConversation,
    isCurrent = always,
    prepared?: ContentChangePreparation,
  ): Promise<DashboardDetail<DashboardArtifact>> {
    const { repository, getConversation } = this.#deps;
    if (!dashboardIdSchema.safeParse(id).success) throw new DashboardError('notFound');
    return repository.transaction(async () => {
      this.#check(isCurrent);
      const item = await this.#getReady(id);
      if (prepared && !fits(prepared, item, conversation)) throw new DashboardError('conflict');
      const artifact = await repository.artifact(id);
      const own = { chatId: conversation.chatId, subChatId: conversation.subChatId };
      const source = sourceOf(item);
      const kept =
        conversation.isScheduledRun && source
          ? await getConversation(source.chatId, source.subChatId)
          : undefined;
      const target = kept && source ? source : own;
      const found = kept ?? (await getConversation(own.chatId, own.subChatId));
      this.#check(isCurrent);
      if (prepared && !found) throw new DashboardError('disabled');
      const updated = await repository.rememberContext(
        item,
        target,
        () => this.#check(isCurrent),
        artifact.fingerprint,
        prepared?.artifactFingerprint,
      );
      const detail = await this.detail(updated);
      return { ...detail, artifact };
    });
  }

  /** Returns the conversation that a refresh reports to, if it still exists. */
  async updateConversation(item: DashboardItem): Promise<FoundConversation | undefined> {
    const { repository, getTask, getTaskConversation, getConversation } = this.#deps;
    const { scheduledTaskId, chatId, subChatId, id } = item;
    if (scheduledTaskId === null) {
      const own = chatId === null ? undefined : await getConversation(chatId, subChatId);
      return own?.isArchived ? undefined : own;
    }
    const isTargeting = async (): Promise<boolean> => {
      const task = await getTask(scheduledTaskId);
      return task !== undefined && targetsDashboard(task, id);
    };
    if (!(await isTargeting())) return undefined;
    const source = await getTaskConversation(scheduledTaskId);
    const conversation = source && (await getConversation(source.chatId, source.subChatId));
    const isStillTargeting = await isTargeting();
    await repository.assertCurrent(item);
    return isStillTargeting ? conversation : undefined;
  }

  async detail(item: DashboardItem, refresh = false): Promise<DashboardDetail> {
    const { repository } = this.#deps;
    const { id, chatId, status } = item;
    const conversation = await (refresh
      ? this.updateConversation(item)
      : this.findConversation(item));
    const preview =
      status === 'ready' ? await repository.previewArtifact(id).catch(() => null) : null;
    this.#check();
    const isMissing = !refresh && chatId !== null;
    return {
      item,
      directory: repository.directory(id),
      conversation: conversation ?? null,
      conversationStatus: conversation ? 'available' : isMissing ? 'missing' : 'none',
      artifact: preview && { entryPath: preview.entryPath, updatedAt: preview.updatedAt },
    };
  }

  async view(item: DashboardItem): Promise<DashboardView> {
    const { id, status, revision, createdAt, updatedAt, chatId, subChatId, tags } = item;
    const [preview, summary] = await Promise.all([
      status === 'ready' ? this.#deps.repository.listArtifact(item).catch(() => null) : null,
      this.summarize(item),
    ]);
    return {
      id,
      revision,
      createdAt,
      updatedAt,
      chatId,
      subChatId,
      tags,
      status: status === 'deleted' ? 'deleting' : status,
      entryPath: preview?.entryPath ?? null,
      coverUrl: null,
      scheduleLabel: null,
      ...summary,
    };
  }

  /** Returns the part of a view that needs no look at the published files. */
  async summarize(
    item: DashboardItem,
  ): Promise<Pick<DashboardView, 'name' | 'taskId'> & Partial<DashboardView>> {
    const [settings, schedule] = await Promise.all([
      this.#deps.repository.settings(item.id).catch(() => ({ name: undefined })),
      this.#viewSchedule(item),
    ]);
    // The user's own name survives updates by the agent.
    const name = typeof settings.name === 'string' ? settings.name : item.name;
    return { name, ...schedule };
  }

  /** Returns the conversation that the dashboard belongs to, if it still exists. */
  async findConversation({
    chatId,
    subChatId,
  }: DashboardItem): Promise<FoundConversation | undefined> {
    return chatId === null ? undefined : this.#deps.getConversation(chatId, subChatId);
  }

  async #viewSchedule({ id, scheduledTaskId }: DashboardItem) {
    if (scheduledTaskId === null) return { taskId: null };
    try {
      const task = await this.#deps.getTask(scheduledTaskId);
      if (!task) return { taskId: null };
      if (!targetsDashboard(task, id)) return { taskId: null, scheduleRetargeted: true as const };
      const { schedule, enabled } = task;
      return { taskId: task.id, ...(schedule && { schedule }), schedulePaused: !enabled };
    } catch {
      return { taskId: scheduledTaskId, scheduleUnavailable: true as const };
    }
  }

  async #getReady(id: string): Promise<DashboardItem> {
    const item = await this.#deps.repository.get(id);
    if (item.status !== 'ready') throw new DashboardError('notFound');
    return item;
  }

  #check(isCurrent: IsCurrent = always): void {
    if (!this.#deps.isEnabled() || !isCurrent()) throw new DashboardError('disabled');
  }
}

function sourceOf({ chatId, subChatId }: DashboardItem): DashboardConversation | null {
  return chatId === null ? null : { chatId, subChatId };
}

/** Another conversation that has taken over the dashboard since the preparation keeps it. */
function fits(
  { id, source }: ContentChangePreparation,
  item: DashboardItem,
  { chatId, subChatId }: DashboardConversation,
): boolean {
  if (id !== item.id) return false;
  const isSourceSame = JSON.stringify(source) === JSON.stringify(sourceOf(item));
  return isSourceSame || (item.chatId === chatId && item.subChatId === subChatId);
}

function compareText(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}
