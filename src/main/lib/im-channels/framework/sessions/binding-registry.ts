import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { shortId } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type AgentChatFacade, type ImBinding, isBindableTask } from './agent-chat-facade.ts';

interface Deps {
  chats: Pick<
    AgentChatFacade,
    'listActiveImBindings' | 'getChatExecutionTarget' | 'getImChatSession'
  >;
  log: CategoryLogger;
}

type Binding = Omit<ImBinding, 'taskChatId'>;

/** Knows which tasks are bound to a conversation, without a query for every turn. */
export class BindingRegistry {
  readonly #deps: Deps;
  readonly #byTask = new Map<string, Binding>();
  /** The sign-in that the bindings were read for. */
  #activationId: string | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Reads the bindings of the current identity. It never throws. */
  loadBindingsFromDb(): void {
    const { chats, log } = this.#deps;
    this.clearBindings();
    try {
      this.#activationId = requireChatIdentityScope().activationId;
      for (const { taskChatId, ...binding } of chats.listActiveImBindings()) {
        if (!isBindableTask(chats.getChatExecutionTarget(taskChatId))) continue;
        this.#byTask.set(taskChatId, binding);
      }
      const count = this.#byTask.size;
      if (count > 0) log.info('Loaded bindings from DB', { count });
    } catch (error) {
      this.#byTask.clear();
      log.error('Failed to load bindings from DB', { error: errorMessage(error) });
    }
  }

  addBinding(taskChatId: string, binding: Binding): void {
    const { chats, log } = this.#deps;
    this.#followIdentity();
    const hasChats =
      isBindableTask(chats.getChatExecutionTarget(taskChatId)) &&
      chats.getImChatSession(binding.imChatId) !== null;
    if (!hasChats) throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
    this.#byTask.set(taskChatId, binding);
    log.info('Binding added', {
      task: shortId(taskChatId),
      chat: shortId(binding.imChatId),
      channelId: binding.channelId,
    });
  }

  removeBinding(taskChatId: string): void {
    this.#byTask.delete(taskChatId);
  }

  isTaskBound(taskChatId: string): boolean {
    return this.getBinding(taskChatId) !== undefined;
  }

  getBinding(taskChatId: string): Binding | undefined {
    this.#followIdentity();
    return this.#byTask.get(taskChatId);
  }

  clearBindings(): void {
    this.#byTask.clear();
    this.#activationId = undefined;
  }

  /** Reads the bindings again if another identity has signed in, or if none were read yet. */
  #followIdentity(): void {
    if (this.#activationId !== requireChatIdentityScope().activationId) this.loadBindingsFromDb();
  }
}
