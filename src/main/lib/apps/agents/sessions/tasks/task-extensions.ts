import type { DeskSessionHost } from '#main/lib/chat-sessions/environment/session-reminders.ts';
import { neutralizeHostTags } from '#main/lib/chat-sessions/prompt/host-tags.ts';
import type { TurnExtensions } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { AgentSpec } from '../../definitions/agent-spec.ts';
import type { SessionReminderSlots } from '../own-agent/session-reminders.ts';
import type { SessionCreationRepository } from '../own-agent/session-store.ts';
import { resolveDeskComponentParentForSubChat } from './component-binding.ts';
import type { NativeDeskSessionRepository } from './task-sessions.ts';
import type { NativeDeskTurnService } from './task-turns.ts';

/** The session whose agent answers in a conversation, for the policy of its turns. */
export interface TaskAgentSession {
  readonly appId: string;
  readonly appSessionId: string;
  /** Unset if the host's own agent answers. */
  readonly spec?: AgentSpec;
}

export function findTaskAgentSession(
  subChatId: string,
  {
    sessions,
    definitions,
  }: {
    readonly sessions: Pick<NativeDeskSessionRepository, 'findBySubChat' | 'acceptedAgentSnapshot'>;
    readonly definitions: Pick<SessionCreationRepository, 'definitionFor'>;
  },
): TaskAgentSession | undefined {
  const { session, creator } = sessions.findBySubChat(subChatId) ?? {};
  if (!session || !creator) return undefined;
  const identity = { appId: creator.appId, appSessionId: session.id };
  if (sessions.acceptedAgentSnapshot(creator, session.id).source === 'host') return identity;
  const { spec } = definitions.definitionFor(identity) ?? {};
  if (spec) return { ...identity, spec };
  throw new AgentCapabilityError('STORAGE_CORRUPTED', 'Accepted Desk Agent metadata is missing');
}

/** Lets turns in the tasks of applications start only as long as the application still offers what it has opened. */
export function registerDeskSessionExecutionGuard(
  { scopes }: Pick<TurnExtensions, 'scopes'>,
  {
    open,
    assertContribution,
  }: {
    /** Returns the sessions of the identity's applications. It is not called in other tasks. */
    readonly open: () => {
      readonly sessions: Pick<NativeDeskSessionRepository, 'findBySubChat'>;
      readonly turns: Pick<NativeDeskTurnService, 'follow'>;
    };
    /** Throws unless the application is installed and has the contribution. */
    readonly assertContribution: (appId: string, contributionId: string) => void;
  },
): Dispose {
  return scopes.register((turn) => {
    const { chatId, subChatId } = turn;
    if (resolveDeskComponentParentForSubChat(subChatId).type === 'active') {
      const { sessions, turns } = open();
      // The application reads the turn even if it cannot start.
      turns.follow(turn);
      const record = sessions.findBySubChat(subChatId);
      if (record?.target.chatId !== chatId) {
        const message = 'Desk execution target is unavailable';
        throw new AgentCapabilityError('SESSION_NOT_FOUND', message);
      }
      assertContribution(record.creator.appId, record.session.extension.contributionId);
    }
    return () => {};
  });
}

/** Tells agents what applications want them to know in their conversations, but never in the user's own tasks. */
export function createSessionReminderHost(
  getReminders: () => Pick<SessionReminderSlots, 'list'>,
): DeskSessionHost {
  return {
    async readSystemReminders({ policy: { application } }) {
      if (!application) return undefined;
      const { appId, sessionId } = application;
      const texts = getReminders().list(appId, sessionId);
      if (texts.length === 0) return undefined;
      const title = `The application ${JSON.stringify(appId)} wants you to know:`;
      return neutralizeHostTags([title, ...texts].join('\n'));
    },
  };
}
