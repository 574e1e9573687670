import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { mainWindow } from '#main/lib/data/drafts/test/draft-window.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { SessionDrafts } from '#main/lib/data/drafts/session-drafts.ts';
import { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import type { FirstTurnInput, SubmittedFirstTurn } from '#shared/chats/session-drafts.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { silentLogger as log } from '#shared/logger.ts';
import type { TestChat } from '../../test/test-chat.ts';
import { ChatCreation } from '../chat-creation.ts';
import { ChatDeletion } from '../chat-deletion.ts';
import { ChatForks } from '../chat-forks.ts';
import { EngineSessionFiles } from '../engine-session-files.ts';
import { SessionDraftFirstTurns } from '../first-turns.ts';

type LifecycleDeps = ConstructorParameters<typeof SessionDraftFirstTurns>[0] &
  ConstructorParameters<typeof ChatCreation>[0] &
  ConstructorParameters<typeof ChatForks>[0];

/** Creates the lifecycle services for the test chat's user. */
export function createTestLifecycle(chat: TestChat, overrides: Partial<LifecycleDeps> = {}) {
  const { asUser, directory, sessions, queue, routes } = chat;
  const workspaces = new ChatWorkspaces({
    getRoot: () => path.join(directory, 'workspaces'),
    getTaskFolder: () => null,
    getApplicationData: () => directory,
    log,
  });
  const engineSessions = new EngineSessionFiles({
    configDirectory: () => path.join(directory, 'config'),
    temporaryDirectory: () => path.join(directory, 'tmp'),
  });
  const drafts = new SessionDrafts({
    releaseSessionResources: ({ chatId: id }) =>
      workspaces.removePrivateWorkspaceIfUnused({ id, worktreePath: null, outputDirectory: null }),
    getAccounts: () => chat.account.manager,
    log,
  });
  const getDefaultWorkspace = () => path.join(directory, 'workspace');
  const creation = new ChatCreation({
    drafts,
    routes,
    workspaces,
    getDefaultWorkspace,
    ...overrides,
  });
  const firstTurns = new SessionDraftFirstTurns({
    creation,
    drafts,
    inputs: new TurnInputRepository(),
    sessions,
    queue,
    workspaces,
    track: () => {},
    ...overrides,
  });

  const deletion = new ChatDeletion({
    sessions,
    engines: chat.engines,
    shells: { cancelSession: () => {} },
    track: () => {},
    engineSessions,
    workspaces,
    log,
  });

  /** Sends the first message of a new task. `more` can repeat an earlier draft and message id. */
  async function begin(text: string, more?: Partial<FirstTurnInput>): Promise<SubmittedFirstTurn> {
    return asUser(async () => {
      const { chatId, subChatId } = drafts.getOrCreateSessionDraft(mainWindow);
      const message = { chatId, subChatId, userMessageId: randomUUID(), prompt: text, cwd: '' };
      return firstTurns.submitSessionDraftFirstTurn(
        { ...message, mode: 'agent', ...more },
        mainWindow,
      );
    });
  }

  return {
    workspaces,
    drafts,
    creation,
    firstTurns,
    forks: new ChatForks({
      workspaces,
      engineSessions,
      deletion,
      log,
      identity: { isSharedMode: () => false, getAccounts: () => undefined },
      ...overrides,
    }),
    deletion,
    begin,
    /** Creates a task and waits for its first answer. */
    beginAndWait: async (text: string, more?: Partial<FirstTurnInput>) => {
      const begun = await begin(text, more);
      await sessions.getRunningTurn(begun.subChatId)?.completion;
      return begun;
    },
    textsOf: (subChatId: string) =>
      asUser(() => getAllMessagesBySubChat(subChatId)).map(({ parts }) =>
        getUserMessageText(parts),
      ),
  };
}
