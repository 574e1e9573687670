import { runWithChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { TurnPolicyContributor } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import type { TurnSubmitter } from '#main/lib/chat-sessions/queue/turn-submitter.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { escapeReminderTags } from '#platform/agent-sdk/reminder.ts';
import { BACKGROUND_SHELL_COMPLETION_KIND } from '#shared/chat-session/shell-notice.ts';
import { DEFAULT_TURN_POLICY } from '#shared/chat-session/turn-policy.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  submitter: TurnSubmitter;
  getRunningTurn: (subChatId: string) => RunningTurn | undefined;
  log: CategoryLogger;
}

/** Queues the notices of finished background commands as system messages, which the agent then answers. */
export class BackgroundNotices {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Returns the callback for a command that the running turn is starting. Returns undefined for a turn from
   * outside the window: the engine then reports the end itself, under that turn's restrictions.
   */
  readonly findReceiver = (subChatId: string): ((notice: string) => void) | undefined => {
    const turn = this.#deps.getRunningTurn(subChatId);
    if (!turn || (turn.source !== 'desktop' && !isNoticeTurn(turn))) return undefined;
    return (notice) => {
      runWithChatIdentityScope(turn.identityScope, () => this.#enqueue(turn, notice)).catch(
        (error: unknown) =>
          this.#deps.log.warn('Failed to report a background command', {
            error: errorMessage(error),
          }),
      );
    };
  };

  async #enqueue({ chatId, subChatId, identityScope }: RunningTurn, notice: string): Promise<void> {
    await waitForChatIdentityScope(identityScope);
    // The notice quotes the command's output, which must not pass for a word from the host.
    const prompt = escapeReminderTags(notice);
    await this.#deps.submitter.submit({
      chatId,
      subChatId,
      source: 'system',
      prompt,
      mode: getSubChatById(subChatId)?.mode === 'plan' ? 'plan' : 'agent',
      callerContext: { notificationKind: BACKGROUND_SHELL_COMPLETION_KIND },
      userMessageParts: [{ type: 'text', text: prompt, literal: true }],
      userMessageMetadata: {
        isSystemNotification: true,
        systemNotificationKind: BACKGROUND_SHELL_COMPLETION_KIND,
      },
    });
  }
}

/** Gives a notice the window's policy. Another one would replace the runtime. */
export const keepWindowPolicy: TurnPolicyContributor = (policy, turn) =>
  isNoticeTurn(turn) ? { ...policy, approvals: DEFAULT_TURN_POLICY.approvals } : policy;

function isNoticeTurn({ callerContext }: Pick<RunningTurn, 'callerContext'>): boolean {
  return callerContext?.notificationKind === BACKGROUND_SHELL_COMPLETION_KIND;
}
