import { getChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { SessionModelRouteService } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import { notifyManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { createChatAggregate, createSubChatRecord } from '#main/lib/data/chats/create-chat.ts';
import type { ChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { getSubChatById, type SubChatRow } from '#main/lib/data/chats/read-chats.ts';
import { getCurrentSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import {
  type CreatedChat,
  readCreatedSessionDraftChat,
  type SessionDraftTarget,
} from '#main/lib/data/drafts/created-chat.ts';
import type {
  SessionDraftCreationAttempt,
  SessionDrafts,
} from '#main/lib/data/drafts/session-drafts.ts';
import { submissionConflict } from '#main/lib/data/drafts/session-draft-error.ts';
import { assertChatIdentityAccess, identityTransaction } from '#main/lib/data/ownership.ts';
import {
  assertLocalProjectCreationSnapshot,
  getLocalProjectCreationSnapshot,
} from '#main/lib/data/projects/creation-snapshot.ts';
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
  /** The key of the model. Defaults to the user's preferred model. */
  modelLevel?: string;
  /** How long the chosen model thinks. Without `modelLevel`, the user's default applies. */
  thinkingLevel?: string;
  localProjectId?: string;
  /** The working directory. Defaults to the project's first folder, or else to a new private one. */
  cwd?: string;
  outputDirectory?: string;
  /** The chat from which this one was started. */
  sourceChatId?: string;
  fields?: ChatFields;
  /** The account and user of a customer-service conversation of WeCom. */
  legacyWecom?: { accountId: string; userId: string };
  /** The first request. A private directory is named after it. */
  prompt?: string;
}

export interface ChatCreationOptions {
  /** Supplies the chat's ids and makes repeated requests create only one chat. */
  sessionDraft?: SessionDraftCreationAttempt;
  resourceIdentity?: SessionDraftTarget;
  /** The app mode that the chat belongs to. The default is the one that is active when the creation starts. */
  sessionNamespace?: string;
  /** These checks run in the transaction that stores the chat, before and after its rows are inserted. */
  checkBeforeInsert?: () => void;
  checkBeforeCommit?: () => void;
}

interface Deps {
  drafts: Pick<SessionDrafts, 'resumeAcceptedSessionDraftCreation' | 'runSessionDraftCreation'>;
  routes: Pick<SessionModelRouteService, 'resolveNewSubChatModelExecutionFields'>;
  workspaces: Pick<ChatWorkspaces, 'prepareProjectlessTaskDirectory'>;
  /** Returns the workspace of chats that have no working directory. */
  getDefaultWorkspace: () => string;
}

/** Creates chats with their directories, their model and their first conversation. */
export class ChatCreation {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async createChat(
    input: ChatCreationInput,
    options: ChatCreationOptions = {},
  ): Promise<CreatedChat> {
    const { sessionDraft, ...rest } = options;
    if (!sessionDraft)
      return readCreatedSessionDraftChat(await this.#createChatInternal(input, rest));
    return (
      this.resumeAcceptedSessionDraftChat(input, options) ??
      this.#createSessionDraftChat(input, sessionDraft, rest)
    );
  }

  /** Returns the chat that an earlier, identical request has created or is creating, or null. */
  resumeAcceptedSessionDraftChat(
    input: ChatCreationInput,
    options: ChatCreationOptions,
  ): Promise<CreatedChat> | null {
    if (!options.sessionDraft) return null;
    if ((input.chatType ?? 'task') !== 'task' || options.resourceIdentity) {
      throw submissionConflict('Session drafts require an ordinary task creation target');
    }
    return this.#deps.drafts.resumeAcceptedSessionDraftCreation(options.sessionDraft) ?? null;
  }

  /** Adds a conversation to a chat and returns its row. */
  async createSubChat(
    subChat: Pick<ChatCreationInput, 'name' | 'mode' | 'modelLevel'> & { chatId: string },
  ): Promise<SubChatRow> {
    const { chatId, name, mode, modelLevel } = subChat;
    const subChatId = createRecordId();
    assertChatIdentityAccess(chatId);
    const route = await this.#deps.routes.resolveNewSubChatModelExecutionFields({ modelLevel });
    await waitForChatIdentityScope(getChatIdentityScope());
    createSubChatRecord({ id: subChatId, chatId, name, mode, ...route });
    return getSubChatById(subChatId)!;
  }

  #createSessionDraftChat(
    input: ChatCreationInput,
    sessionDraft: SessionDraftCreationAttempt,
    options: ChatCreationOptions,
  ): Promise<CreatedChat> {
    return this.#deps.drafts.runSessionDraftCreation(sessionDraft, (target, check) =>
      this.#createChatInternal(input, {
        ...options,
        resourceIdentity: target,
        // Insert and commit are one synchronous step, so one check covers both.
        checkBeforeInsert: () => {
          check();
          options.checkBeforeInsert?.();
        },
      }),
    );
  }

  async #createChatInternal(
    input: ChatCreationInput,
    options: Omit<ChatCreationOptions, 'sessionDraft'>,
  ): Promise<SessionDraftTarget> {
    const { chatType, name, mode = 'agent', localProjectId, legacyWecom } = input;
    const { modelLevel, thinkingLevel } = input;
    const { checkBeforeInsert, checkBeforeCommit } = options;
    const target = options.resourceIdentity ?? {
      chatId: createRecordId(),
      subChatId: createRecordId(),
    };
    const { sessionNamespace = getCurrentSessionNamespace() } = options;
    const project = localProjectId
      ? getLocalProjectCreationSnapshot(localProjectId, null, sessionNamespace)
      : undefined;
    const rootPaths = project?.rootPaths ?? [];
    const cwd = input.cwd || rootPaths[0];
    const otherPaths = rootPaths.filter((folder) => folder !== cwd);
    const route = await this.#deps.routes.resolveNewSubChatModelExecutionFields({
      modelLevel,
      thinkingLevel,
    });
    // This comes late, because a new directory is left behind if a later step fails.
    const directories = await this.#prepareDirectories({ ...input, cwd });
    await waitForChatIdentityScope(getChatIdentityScope());
    // One transaction, so that a crash leaves the whole chat or nothing.
    identityTransaction(() => {
      checkBeforeInsert?.();
      if (project) assertLocalProjectCreationSnapshot(project);
      createChatAggregate({
        chat: {
          id: target.chatId,
          name,
          chatType,
          sessionNamespace,
          sourceChatId: input.sourceChatId,
          ext: input.fields && JSON.stringify(input.fields),
          localProjectId,
          ...directories,
          ...(legacyWecom && {
            source: 'wecom',
            wecomAccountId: legacyWecom.accountId,
            wecomUserId: legacyWecom.userId,
          }),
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
