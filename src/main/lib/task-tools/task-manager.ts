import { taskEventBus } from '#main/lib/chat-sessions/task-event-bus.ts';
import type { ChatCreation } from '#main/lib/chat-sessions/lifecycle/chat-creation.ts';
import { withoutWindow } from '#main/lib/chat-sessions/replay/checkpoint-messages.ts';
import type { ChatSessionService } from '#main/lib/chat-sessions/turns/chat-session-service.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import type { TurnSubmitter } from '#main/lib/chat-sessions/queue/turn-submitter.ts';
import {
  startedByApp,
  startedByChatId,
  startedForGuest,
} from '#main/lib/data/chats/core/chat-fields.ts';
import { ChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import { migrateSubChatOnDemand } from '#main/lib/data/messages/legacy-messages.ts';
import { getMessageSequenceEntries } from '#main/lib/data/messages/message-lookups.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { PendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import { delay } from '#shared/async/abort.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { errorMessage } from '#shared/errors.ts';
import { authorizeWorkDirectories, delegate, describeSender } from './delegation.ts';
import { shorten, summarizeMessage, textOf } from './message-summaries.ts';
import { readSessionMemory } from './session-memory.ts';
import {
  findIdentityMcpTask,
  listTasksOfSource,
  type Task,
  type TaskCaller,
} from './task-caller.ts';
import { readTaskOverview, type TaskFilter } from './task-overview.ts';
import {
  createParentTaskDeniedResolution,
  type TaskReply,
  toInteractionResponse,
} from './task-responses.ts';

interface Deps {
  creation: Pick<ChatCreation, 'createChat'>;
  submitter: TurnSubmitter;
  sessions: Pick<ChatSessionService, 'getRunningTurn' | 'hasPendingExecution' | 'stopByUser'>;
  interactions: Pick<DefaultRuntimeInteractionCoordinator, 'respond' | 'snapshot'>;
  approvals: Pick<PendingApprovals, 'respond'>;
  getPermissionMode: () => PermissionMode;
}

export type TaskOutcome = Record<string, unknown> &
  ({ success: true } | { success: false; error: string });

interface DetailOptions {
  limit?: number;
  /** The number of newest messages to skip. */
  offset?: number;
  waitSeconds?: number;
}

const maxRunningChildren = 8;
const maxNameLength = 60;
const maxAnswerLength = 20_000;
const maxWaitSeconds = 600;
const pollIntervalMs = 200;
const maxNotifications = 500;

/** The latest news of a conversation. */
interface TaskNotification {
  status: 'completed' | 'failed' | 'cancelled' | 'needs-confirmation';
  error?: string;
}

/** Starts, reads and controls tasks for an agent. A method throws if the caller may not do what it asks. */
export class McpTaskManager {
  readonly #deps: Deps;
  readonly #notifications = new Map<string, TaskNotification>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Follows how turns end, so that agents learn why a task has failed. */
  subscribeToTaskEvents(): Dispose {
    const follow = (status: TaskNotification['status']) => {
      const name = `task:${status}` as const;
      const listener = ({ subChatId, error }: { subChatId: string; error?: string }): void =>
        this.#handleNotification(subChatId, { status, error });
      taskEventBus.on(name, listener);
      return () => void taskEventBus.off(name, listener);
    };
    const statuses = ['completed', 'failed', 'cancelled', 'needs-confirmation'] as const;
    const disposals = statuses.map(follow);
    return () => disposeAll(disposals);
  }

  async startTask(
    caller: TaskCaller,
    prompt: string,
    folders: readonly string[],
  ): Promise<TaskOutcome> {
    const { chatId: sourceChatId, sessionNamespace, assertCurrent } = caller;
    const turn = this.#requireTurn(caller);
    const callerContext = { delegation: delegate(turn) };
    const running = listTasksOfSource(caller, sourceChatId).filter((task) => this.#isBusy(task));
    if (running.length >= maxRunningChildren) {
      throw new Error('Too many tasks are running. Wait until one of them has finished');
    }
    const [cwd, ...others] = await authorizeWorkDirectories(caller, folders);
    const name = shorten(prompt.replaceAll(/\s+/g, ' ').trim(), maxNameLength);
    const { mode } = turn;
    // The same model, so that a conversation on the user's own server does not leak to another one.
    const modelLevel = getSubChatById(caller.subChatId)?.modelLevel ?? undefined;
    const fields = new ChatFields()
      .set(startedByChatId, sourceChatId)
      .set(startedByApp, turn.policy.steeredBy);
    if (turn.policy.requester === 'guest') fields.set(startedForGuest, true);
    const { chatId, subChatId } = await this.#deps.creation.createChat(
      { name, prompt, mode, modelLevel, cwd, sourceChatId, fields },
      { sessionNamespace, checkBeforeInsert: assertCurrent },
    );
    const request = {
      chatId,
      subChatId,
      prompt,
      mode,
      callerContext,
      userMessageMetadata: describeSender(turn),
      userSelectedDirectories: others,
    };
    await this.#deps.submitter.submit({ ...request, source: 'mcp' });
    return { success: true, chatId, name };
  }

  listTasks(caller: TaskCaller, sourceChatId: string): TaskOutcome {
    const tasks = listTasksOfSource(caller, sourceChatId).map((task) => this.#describe(task));
    return { success: true, tasks };
  }

  /** Lists the caller's tasks, the latest first, whoever has started them. */
  listAllTasks(caller: TaskCaller, filter: TaskFilter) {
    const { total, tasks } = readTaskOverview(caller, filter);
    const isBusy = ({ subChatId }: { subChatId: string | null }): boolean =>
      subChatId !== null && this.#deps.sessions.hasPendingExecution(subChatId);
    return {
      total,
      tasks: tasks.map((task) => {
        const { subChatId: _subChatId, status, ...shown } = task;
        return { ...shown, status: isBusy(task) ? ('running' as const) : status };
      }),
    };
  }

  async getTaskDetail(caller: TaskCaller, chatId: string, options: DetailOptions) {
    const { limit = 10, offset = 0, waitSeconds = 0 } = options;
    if (chatId !== caller.chatId) await this.#waitWhileRunning(caller, chatId, waitSeconds);
    const task = requireTask(caller, chatId);
    const subChatId = task.subChat.id;
    const sessionMemory = await readSessionMemory(task, caller);
    caller.assertCurrent();
    migrateSubChatOnDemand(subChatId);
    const entries = getMessageSequenceEntries(subChatId);
    const skipped = Math.max(0, Math.floor(offset));
    const beforeSequence = (entries[entries.length - 1 - skipped]?.sequence ?? -1) + 1;
    const page = readRecentMessages({ subChatId, limit, beforeSequence });
    const messages = caller.isConfined ? withoutWindow(page.messages) : page.messages;
    const last = skipped === 0 ? messages.at(-1) : undefined;
    const { error: failure } = this.#notifications.get(subChatId) ?? {};
    const hasAnswer = last?.role === 'assistant' && !this.#isBusy(task);
    return {
      success: true as const,
      ...this.#describe(task),
      ...(hasAnswer && { answer: shorten(textOf(last.parts), maxAnswerLength) }),
      pending: this.#deps.interactions
        .snapshot(subChatId)
        .map(({ interactionKey, kind, toolName, surfaceDetails, questions, isWindowOnly }) => ({
          interactionKey,
          kind,
          toolName,
          subject: isWindowOnly ? surfaceDetails?.title : surfaceDetails?.subject,
          questions,
        })),
      ...(failure && { failure: shorten(failure) }),
      sessionMemory,
      totalMessages: entries.length,
      messages: messages.map((message) => {
        const { toolCalls, ...words } = summarizeMessage(message);
        // In its own task, a guest's agent would learn what was looked up for the owner.
        const isHidden = !toolCalls || (caller.isConfined && chatId === caller.chatId);
        return isHidden ? words : { ...words, toolCalls };
      }),
    };
  }

  async sendMessage(caller: TaskCaller, chatId: string, prompt: string): Promise<TaskOutcome> {
    const { chat, subChat } = requireOtherTask(caller, chatId);
    const turn = this.#requireTurn(caller);
    const { queued } = await this.#deps.submitter.submit({
      chatId,
      subChatId: subChat.id,
      source: 'mcp',
      prompt,
      mode: subChat.mode === 'plan' ? 'plan' : turn.mode,
      callerContext: { delegation: delegate(turn) },
      userMessageMetadata: describeSender(turn),
    });
    return { success: true, chatId, name: chat.name, queued };
  }

  respondTask(caller: TaskCaller, chatId: string, reply: TaskReply): TaskOutcome {
    const { interactions, approvals, getPermissionMode } = this.#deps;
    const { chat, subChat } = requireOtherTask(caller, chatId);
    if (startedByChatId.read(chat) !== caller.chatId) {
      throw new Error('You can respond only to tasks that you have started');
    }
    const { mode, policy } = this.#requireTurn(caller);
    const authority = { mode, policy, permissionMode: getPermissionMode() };
    const response = toInteractionResponse(reply, interactions.snapshot(subChat.id), authority);
    const isSettled =
      reply.action === 'deny'
        ? interactions.respond({
            ...createParentTaskDeniedResolution(reply.message),
            interactionId: response.toolUseId,
            decisionSurface: 'agent',
          })
        : approvals.respond(response, 'agent');
    if (!isSettled) throw new Error('The request is no longer pending');
    return { success: true, chatId, name: chat.name };
  }

  /** Stops the turn that is running now, and never a later one. Reports every failure in its result. */
  async cancelIdentityMcpTask(caller: TaskCaller, chatId: string): Promise<TaskOutcome> {
    const { sessions } = this.#deps;
    try {
      const { chat, subChat } = requireOtherTask(caller, chatId);
      const hostTurnId = sessions.getRunningTurn(subChat.id)?.hostTurnId;
      const check = (): void => {
        if (requireTask(caller, chatId).subChat.id !== subChat.id)
          throw new Error('Task session changed');
        if (sessions.getRunningTurn(subChat.id)?.hostTurnId !== hostTurnId) {
          throw new Error('Task turn changed');
        }
      };
      return hostTurnId && (await sessions.stopByUser(subChat.id, { hostTurnId, check }))
        ? { success: true, chatId, name: chat.name, message: 'Task cancelled successfully' }
        : { success: false, chatId, error: 'Task is not running' };
    } catch (error) {
      return { success: false, error: errorMessage(error) };
    }
  }

  async #waitWhileRunning(caller: TaskCaller, chatId: string, seconds: number): Promise<void> {
    const task = requireTask(caller, chatId);
    const deadline = Date.now() + Math.min(seconds, maxWaitSeconds) * 1000;
    while (Date.now() < deadline && this.#statusOf(task) === 'running') {
      await delay(pollIntervalMs, caller.signal);
    }
  }

  #handleNotification(subChatId: string, notification: TaskNotification): void {
    this.#notifications.delete(subChatId);
    this.#notifications.set(subChatId, notification);
    const [oldest] = this.#notifications.keys();
    if (this.#notifications.size > maxNotifications) this.#notifications.delete(oldest!);
  }

  #describe(task: Task) {
    const { id, name, createdAt } = task.chat;
    return { chatId: id, name, status: this.#statusOf(task), createdAt };
  }

  #statusOf(task: Task): string {
    const subChatId = task.subChat.id;
    if (this.#deps.interactions.snapshot(subChatId).length > 0) return 'waiting';
    if (this.#isBusy(task)) return 'running';
    const [last] = readRecentMessages({ subChatId, limit: 1, contentOf: [] }).messages;
    return last?.metadata.taskStatus ?? 'idle';
  }

  #isBusy({ subChat }: Task): boolean {
    return this.#deps.sessions.hasPendingExecution(subChat.id);
  }

  #requireTurn({ subChatId }: TaskCaller): RunningTurn {
    const turn = this.#deps.sessions.getRunningTurn(subChatId);
    if (!turn) throw new Error('The calling turn has ended');
    return turn;
  }
}

function requireTask(caller: TaskCaller, chatId: string): Task {
  const task = findIdentityMcpTask(caller, chatId);
  if (!task) throw new Error('Task not found');
  return task;
}

function requireOtherTask(caller: TaskCaller, chatId: string): Task {
  if (chatId === caller.chatId) throw new Error('This is your own task');
  return requireTask(caller, chatId);
}
