import { randomUUID } from 'node:crypto';
import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import type {
  ChatCreation,
  ChatCreationInput,
  ChatCreationOptions,
} from '#main/lib/chat-sessions/lifecycle/chat-creation.ts';
import { getChatLifecycle } from '#main/lib/chat-sessions/lifecycle/chat-lifecycle.ts';
import {
  createComposerCheck,
  submitWithAnnotationCheck,
} from '#main/lib/chat-sessions/submission/annotation-check.ts';
import { durableMessageRequestDigest } from '#main/lib/chat-sessions/turns/durable-submissions.ts';
import { toTurnInputParams } from '#main/lib/chat-sessions/submission/submit-message.ts';
import type { ChatSessionService } from '#main/lib/chat-sessions/turns/chat-session-service.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import {
  type CreatedChat,
  readCreatedSessionDraftChat,
} from '#main/lib/data/drafts/created-chat.ts';
import { LocalProjectError } from '#main/lib/data/projects/local-project-error.ts';
import { getRecentLocalProjectIdForCurrentMode } from '#main/lib/data/projects/recent-project.ts';
import {
  type TurnInputRepository,
  turnInputRepository,
} from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { cutText } from '#shared/cut-text.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { containsCheckedAnnotationParts } from '#shared/messages/annotations/submission.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';

const maxNameLength = 100;

interface MessageOptions {
  userMessageParts?: UserMessagePart[];
  userMessageId?: string;
  userMessageMetadata?: MessageMetadata;
}

interface Deps {
  creation: Pick<ChatCreation, 'createChat'>;
  inputs: Pick<TurnInputRepository, 'submit' | 'getSubmission'>;
  sessions: Pick<ChatSessionService, 'submitPersistentInput'>;
  getRecentLocalProjectId: () => string | undefined;
  log: CategoryLogger;
}

/** Creates tasks from the quick pick. */
export class QuickPickTasks {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Creates a task in the most recently used project, or in a private folder, and sends its first message. */
  async createQuickPickTask(
    message: string,
    { fields, ...options }: MessageOptions & Pick<ChatCreationInput, 'fields'> = {},
    creationOptions: ChatCreationOptions = {},
  ): Promise<CreatedChat> {
    businessAdmission.assertAvailable();
    const scope = getChatIdentityScope();
    const input: ChatCreationInput = {
      chatType: 'task',
      mode: 'agent',
      name: message ? toName(message) : undefined,
      prompt: message,
      fields,
    };
    const { userMessageParts = [] } = options;
    const hasAnnotation = containsCheckedAnnotationParts(userMessageParts);
    const hasMessage = message !== '' || userMessageParts.length > 0;
    const create = (place: ChatCreationOptions) =>
      this.#createInRecentProject(input, {
        ...creationOptions,
        ...place,
        checkBeforeInsert() {
          if (scope) assertLocalIdentityScope(scope);
          creationOptions.checkBeforeInsert?.();
        },
      });
    if (!hasMessage || !(scope || hasAnnotation)) return create({});
    return this.#createWithMessage(message, options, creationOptions, create);
  }

  /** Stores the task together with its message, so that a crash leaves both or neither. */
  async #createWithMessage(
    prompt: string,
    options: MessageOptions,
    { checkBeforeCommit }: ChatCreationOptions,
    create: (options: ChatCreationOptions) => Promise<CreatedChat>,
  ): Promise<CreatedChat> {
    const { inputs, sessions } = this.#deps;
    const target = { chatId: createRecordId(), subChatId: createRecordId() };
    const { userMessageId = randomUUID(), ...message } = options;
    // The page sends a message again if it has missed the reply.
    const known = inputs.getSubmission(userMessageId);
    if (known) return readCreatedSessionDraftChat(known);
    const params: TurnInputParams = {
      ...toTurnInputParams({ ...target, userMessageId, prompt, cwd: '', mode: 'agent' }),
      ...message,
    };
    const submission = {
      requestDigest: durableMessageRequestDigest(params),
      source: 'desktop',
    } as const;
    const checks = { submitWithSensitiveCheck: createComposerCheck() };
    return submitWithAnnotationCheck('create-chat', params, checks, async (checked) => {
      const created = await create({
        resourceIdentity: target,
        checkBeforeCommit() {
          checkBeforeCommit?.();
          inputs.submit({ params: checked, ...submission });
        },
      });
      await sessions.submitPersistentInput(checked, submission);
      return created;
    });
  }

  async #createInRecentProject(
    input: ChatCreationInput,
    options: ChatCreationOptions,
  ): Promise<CreatedChat> {
    const { creation, getRecentLocalProjectId, log } = this.#deps;
    const localProjectId = getRecentLocalProjectId();
    if (localProjectId) {
      try {
        return await creation.createChat({ ...input, localProjectId }, options);
      } catch (error) {
        if (!(error instanceof LocalProjectError)) throw error;
        const data = { projectId: localProjectId, code: error.code };
        log.warn('Recent local project unavailable; using private workspace', data);
      }
    }
    return creation.createChat(input, options);
  }
}

function toName(message: string): string {
  return message.length > maxNameLength ? `${cutText(message, maxNameLength)}...` : message;
}

let tasks: QuickPickTasks | undefined;

export function getQuickPickTasks(): QuickPickTasks {
  tasks ??= new QuickPickTasks({
    creation: getChatLifecycle().creation,
    inputs: turnInputRepository,
    sessions: getChatSessions().sessions,
    getRecentLocalProjectId: getRecentLocalProjectIdForCurrentMode,
    log: createCategoryLogger('QuickPick'),
  });
  return tasks;
}
