import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { getSessionModelRouteService } from '#main/lib/agent-engines/engines.ts';
import { SessionDrafts } from '#main/lib/data/drafts/session-drafts.ts';
import { getDefaultWorkspacePath } from '#main/lib/data/paths/path-manager.ts';
import { turnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { shellExecutionService } from '#main/lib/host-tools/shell/service/shell-execution-service.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { readLocalIdentityStartup } from '#main/lib/system/identity-startup/startup-snapshot.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { cleanupMainSessionAwarenessForDelete } from '../prompt/main-session-awareness.ts';
import { getChatSessions } from '../chat-sessions.ts';
import { ChatCreation } from './chat-creation.ts';
import { ChatDeletion } from './chat-deletion.ts';
import { ChatForks } from './chat-forks.ts';
import { engineSessionFiles } from './engine-session-files.ts';
import { startIncompleteChatsRemoval } from './incomplete-chats-removal.ts';
import { SessionDraftFirstTurns } from './first-turns.ts';

interface ChatLifecycle {
  drafts: SessionDrafts;
  creation: ChatCreation;
  firstTurns: SessionDraftFirstTurns;
  forks: ChatForks;
  deletion: ChatDeletion;
}

const log = createCategoryLogger('ChatLifecycle');
let lifecycle: ChatLifecycle | undefined;

/** Returns the services that create, fork and delete tasks. */
export function getChatLifecycle(): ChatLifecycle {
  lifecycle ??= createChatLifecycle();
  return lifecycle;
}

/** Starts removing the incomplete chats of the last run. Call it before the user can create chats. */
export function removeIncompleteChats(accounts: AuthManager): Dispose {
  const getDeletion = () => getChatLifecycle().deletion;
  return startIncompleteChatsRemoval({ accounts, getDeletion, log });
}

function createChatLifecycle(): ChatLifecycle {
  const { sessions, queue, engines } = getChatSessions();
  const drafts = new SessionDrafts({
    releaseSessionResources: ({ chatId: id }) =>
      chatWorkspaces.removePrivateWorkspaceIfUnused({
        id,
        worktreePath: null,
        outputDirectory: null,
      }),
    getAccounts: getAuthManagerV2,
    log,
  });
  const creation = new ChatCreation({
    drafts,
    routes: getSessionModelRouteService(),
    workspaces: chatWorkspaces,
    getDefaultWorkspace: getDefaultWorkspacePath,
  });
  const shared = { workspaces: chatWorkspaces, engineSessions: engineSessionFiles, log };
  const deletion = new ChatDeletion({
    ...shared,
    sessions,
    engines,
    shells: shellExecutionService,
    cleanupAwarenessForDelete: cleanupMainSessionAwarenessForDelete,
    track: (event) => trackingService.track(event),
  });
  return {
    drafts,
    creation,
    firstTurns: new SessionDraftFirstTurns({
      creation,
      drafts,
      inputs: turnInputRepository,
      sessions,
      queue,
      workspaces: chatWorkspaces,
      track: (event) => trackingService.track(event),
    }),
    forks: new ChatForks({
      ...shared,
      deletion,
      identity: {
        isSharedMode: () => readLocalIdentityStartup()?.mode === 'shared',
        getAccounts: getAuthManagerV2,
      },
    }),
    deletion,
  };
}
