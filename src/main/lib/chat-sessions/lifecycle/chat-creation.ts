import { getChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { SessionModelRouteService } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import { notifyManagedConversationChanged } from '#main/lib/data/chats/conversation-changes.ts';
import { createChatAggregate, createSubChatRecord } from '#main/lib/data/chats/create-chat.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import type {
  SessionDraftCreationAttempt,
  SessionDrafts,
  SessionDraftTarget,
} from '#main/lib/data/drafts/session-drafts.ts';
import { submissionConflict } from '#main/lib/data/drafts/session-draft-error.ts';
import { assertChatIdentityAccess, identityTransaction } from '#main/lib/data/ownership.ts';
import {
  assertLocalProjectCreationSnapshot,
  getLocalProjectCreationSnapshot,
} from '#main/lib/data/projects/local-projects.ts';
import {
  createOrTouchWorkspaceProject,
  getOrCreateDefaultWorkspaceProject,
} from '#main/lib/data/projects/workspace-projects.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { prepareWorkspaceDirectories } from '#main/lib/data/workspaces/prepare-directories.ts';

export interface ChatCreationInput {
  chatType?: 'task' | 'im';
  name?: string;
  mode?: 'agent' | 'plan';
  /** The key of its model; the one that the user prefers without it. */
  modelLevel?: string;
  localProjectId?: string;
  /** The user's directory in which it works. Without one, the first of its project or one of its own. */
  cwd?: string;
  outputDirectory?: string;
  /** What it is to do: a directory of its own is named after it. */
  prompt?: string;
}

export interface ChatCreationOptions {
  /** Gives the chat its ids, and makes one chat of them however often this is asked for. */
  sessionDraft?: SessionDraftCreationAttempt;
  resourceIdentity?: SessionDraftTarget;
  /** Within the transaction that stores the chat: before its rows are there, and after. */
  checkBeforeInsert?: () => void;
  checkBeforeCommit?: () => void;
}

interface Deps {
  drafts: Pick<SessionDrafts, 'runSessionDraftCreation'>;
  routes: Pick<SessionModelRouteService, 'resolveNewSubChatModelExecutionFields'>;
  workspaces: Pick<ChatWorkspaces, 'prepareProjectlessTaskDirectory'>;
  /** The directory for what has none of its own. */
  getDefaultWorkspace: () => string;
}

/** Makes every chat, with its directories, its model and its first conversation. */
export class ChatCreation {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async createChat(
    input: ChatCreationInput,
    options: ChatCreationOptions = {},
  ): Promise<SessionDraftTarget> {
    const { sessionDraft, ...rest } = options;
    return sessionDraft
      ? this.#createSessionDraftChat(input, sessionDraft, rest)
      : this.#createChat(input, rest);
  }

  /** A further conversation in a chat, with the same files. */
  async createSubChat(
    subChat: Pick<ChatCreationInput, 'name' | 'mode' | 'modelLevel'> & { chatId: string },
  ): Promise<SessionDraftTarget> {
    const { chatId, name, mode, modelLevel } = subChat;
    const subChatId = createRecordId();
    assertChatIdentityAccess(chatId);
    const route = await this.#deps.routes.resolveNewSubChatModelExecutionFields({ modelLevel });
    await waitForChatIdentityScope(getChatIdentityScope());
    createSubChatRecord({ id: subChatId, chatId, name, mode, ...route });
    return { chatId, subChatId };
  }

  async #createSessionDraftChat(
    input: ChatCreationInput,
    sessionDraft: SessionDraftCreationAttempt,
    options: ChatCreationOptions,
  ): Promise<SessionDraftTarget> {
    if ((input.chatType ?? 'task') !== 'task' || options.resourceIdentity) {
      throw submissionConflict('Session drafts require an ordinary task creation target');
    }
    const { checkBeforeInsert, checkBeforeCommit } = options;
    return this.#deps.drafts.runSessionDraftCreation(sessionDraft, async (target, check) => {
      await this.#createChat(input, {
        resourceIdentity: target,
        checkBeforeInsert: () => {
          check();
          checkBeforeInsert?.();
        },
        checkBeforeCommit,
      });
    });
  }

  async #createChat(
    input: ChatCreationInput,
    options: Omit<ChatCreationOptions, 'sessionDraft'>,
  ): Promise<SessionDraftTarget> {
    const { chatType, name, mode = 'agent', modelLevel, localProjectId } = input;
    const { checkBeforeInsert, checkBeforeCommit } = options;
    const target = options.resourceIdentity ?? {
      chatId: createRecordId(),
      subChatId: createRecordId(),
    };
    const project = localProjectId ? getLocalProjectCreationSnapshot(localProjectId) : undefined;
    const rootPaths = project?.rootPaths ?? [];
    const cwd = input.cwd || rootPaths[0];
    const otherPaths = rootPaths.filter((folder) => folder !== cwd);
    const route = await this.#deps.routes.resolveNewSubChatModelExecutionFields({ modelLevel });
    // As late as possible: a directory that was made for a chat which then fails stays behind.
    const directories = await this.#prepareDirectories({ ...input, cwd });
    await waitForChatIdentityScope(getChatIdentityScope());
    // All at once, so that a crash leaves everything or nothing.
    identityTransaction(() => {
      checkBeforeInsert?.();
      if (project) assertLocalProjectCreationSnapshot(project);
      createChatAggregate({
        chat: {
          id: target.chatId,
          name,
          chatType,
          localProjectId,
          ...directories,
          ...(otherPaths.length > 0 && { additionalDirectories: JSON.stringify(otherPaths) }),
        },
        subChat: { id: target.subChatId, name, mode, ...route },
      });
      checkBeforeCommit?.();
    });
    notifyManagedConversationChanged(target.chatId, 'updated', target.subChatId);
    return target;
  }

  async #prepareDirectories({ cwd, outputDirectory, prompt = '' }: ChatCreationInput): Promise<{
    worktreePath: string;
    outputDirectory?: string;
    projectId: string;
  }> {
    if (cwd) {
      const directories = await prepareWorkspaceDirectories(cwd, outputDirectory);
      const { id } = await createOrTouchWorkspaceProject({ path: directories.worktreePath });
      return { ...directories, projectId: id };
    }
    const { workspaces, getDefaultWorkspace } = this.#deps;
    const { id } = await getOrCreateDefaultWorkspaceProject(getDefaultWorkspace());
    const worktreePath = await workspaces.prepareProjectlessTaskDirectory(prompt);
    return { worktreePath, projectId: id };
  }
}
