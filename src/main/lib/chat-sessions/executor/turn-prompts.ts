import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import type { ProfileHooks } from '#main/lib/permissions/hooks/profile-hooks.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { BoundLogger } from '#shared/bound-logger.ts';
import { buildExecutionWorkspaceContext } from '#shared/chat-session/workspace-context.ts';
import { errorMessage } from '#shared/errors.ts';
import type { SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import type { Contributions } from '../contributions.ts';
import type {
  MentionHook,
  TurnPreparation,
  TurnPrepareContext,
  TurnPrepareHook,
} from '../environment/turn-prepare.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import type { ManagedUploads } from '../prompt/managed-image.ts';
import { buildTurnMessage } from '../prompt/turn-message.ts';
import { buildMainSessionUserMessage } from '../prompt/user-message.ts';
import type { UserPromptSubmitHook } from '../turns/execution-options.ts';
import { handOverUnseenMessages } from './unseen-messages.ts';
import {
  approveQuestion,
  isPromptRefusal,
  persistBlockedPrompt,
  persistPassedPrompt,
} from '../turns/prompt-approval.ts';

interface Deps {
  /** Runs first, and may replace the text. */
  approvePrompt: ClientApprovals['approvePrompt'];
  /** Returns the organisation's additional context. Throws if the message may not be sent. */
  checkPrompt: ProfileHooks['checkPrompt'];
  mentionHooks: Pick<Contributions<MentionHook>, 'all'>;
  prepareHooks: Pick<Contributions<TurnPrepareHook>, 'all'>;
  workspaces: ManagedUploads;
  windows: Pick<ChatWindowBroadcast, 'broadcastChatMessagesInvalidated'>;
}

interface PromptContext extends Pick<
  TurnPrepareContext,
  'session' | 'policy' | 'isRepeated' | 'followDelivery'
> {
  hooks: readonly UserPromptSubmitHook[];
  signal: AbortSignal;
  log: BoundLogger;
}

/** Takes a stored question through the organisation's checks and the turn's hooks, and builds the agent's message. */
export class TurnPrompts {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async prepare(params: TurnInputParams, context: PromptContext): Promise<SdkUserMessage> {
    const { checkPrompt, workspaces, mentionHooks, prepareHooks } = this.#deps;
    const { session, signal } = context;
    if (params.controlAction) {
      return buildMainSessionUserMessage({ sessionId: session.sessionId, prompt: params.prompt });
    }
    try {
      const approved = await approveQuestion(params, this.#deps, signal);
      const hookContext = await dispatchUserPromptSubmit(approved, context);
      const prepareAll = [...mentionHooks.all, ...prepareHooks.all];
      const prepared = await runPrepareHooks(approved, prepareAll, context);
      const unseen = await handOverUnseenMessages(params, session, this.#deps, signal);
      const runtimeReminders = [
        ...unseen.reminders,
        ...(approved.runtimeReminders ?? []),
        ...prepared.flatMap(({ reminderText }) => reminderText ?? []),
        ...hookContext,
      ];
      const input = { ...approved, runtimeReminders };
      const contextImages = prepared.flatMap(({ images = [] }) => images);
      const options = { checkPrompt, workspaces, signal, contextImages };
      const message = await buildTurnMessage(input, session, options);
      persistPassedPrompt(params);
      unseen.markSeen();
      return message;
    } catch (error) {
      if (isPromptRefusal(error)) persistBlockedPrompt(params, error);
      throw error;
    }
  }
}

async function runPrepareHooks(
  params: TurnInputParams,
  hooks: readonly TurnPrepareHook[],
  { session, policy, isRepeated, signal, followDelivery }: PromptContext,
): Promise<TurnPreparation[]> {
  const { chatId, subChatId, userMessageId: messageId, turnInputSource } = params;
  const hasUserInput = ['desktop', 'im', 'mobile-remote', 'nkapp'].includes(turnInputSource ?? '');
  const context: TurnPrepareContext = {
    chatId,
    subChatId,
    hasUserInput,
    messageId,
    isRepeated,
    parts: params.userMessageParts ?? [],
    session,
    policy,
    workspace: await buildExecutionWorkspaceContext({ ...params, cwd: session.cwd }),
    signal,
    followDelivery,
  };
  return untilAborted(Promise.all(hooks.map((hook) => hook(context))), signal);
}

async function dispatchUserPromptSubmit(
  { chatId, subChatId, prompt }: TurnInputParams,
  { hooks, signal, log }: PromptContext,
): Promise<string[]> {
  const results: string[] = [];
  for (const hook of hooks) {
    try {
      const running = hook({ hookEventName: 'UserPromptSubmit', chatId, subChatId, prompt });
      const result = await untilAborted(running, signal);
      if (result) results.push(result);
    } catch (error) {
      signal.throwIfAborted();
      log.warn('UserPromptSubmit hook failed, ignoring', { error: errorMessage(error) });
    }
  }
  return results;
}
