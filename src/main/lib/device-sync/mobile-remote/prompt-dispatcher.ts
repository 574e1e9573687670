import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { TurnRequest } from '#main/lib/chat-sessions/queue/turn-submitter.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import {
  authorizeExistingPath,
  resolveWorkspaceMemberPath,
} from '#main/lib/data/workspaces/authorize-path.ts';
import { protectTyped } from '#main/lib/security/typed-replies.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { SESSION_METHOD } from '#shared/cloud-sessions/protocol.ts';
import type { JsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { assistantMessage } from '#shared/messages/foreign-messages.ts';
import { findMentionTokens } from '#shared/messages/mention-tokens.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { assertSessionIdle } from '../assistant-access/assistant-access.ts';
import type {
  AcpDispatcher,
  CreateSessionRequest,
  DispatchAcpRequest,
} from '../session-sdk/api.ts';
import { DesktopSessionSdkError, invalidRequest } from '../session-sdk/errors.ts';
import { sessionNotFound } from './activate-session.ts';
import {
  type AttachmentLink,
  parseRemoteAttachmentBlocks,
  splitRemotePrompt,
} from './prompt-blocks.ts';
import { assertQueueHasRoom, toResumeError } from './queue-projection.ts';
import type { LocalSessionHost } from './session-host.ts';
import { findLatestSubChatId, type SessionLogs } from './session-logs.ts';
import { readWorkspaceRoot } from './session-rows.ts';
import { findWorkspace } from './workspace-ids.ts';

interface Deps {
  submitter: ChatSessions['submitter'];
  sessions: Pick<ChatSessions['sessions'], 'hasPendingExecution' | 'stopByUser'>;
  queue: Pick<ChatSessions['queue'], 'removeQueuedMessage' | 'resumeQueue'>;
  inputs: Pick<TurnInputRepository, 'getSnapshot' | 'getSubmission'>;
  host: Pick<LocalSessionHost, 'activateSession' | 'reclaimIdle'>;
  logs: Pick<SessionLogs, 'open' | 'append' | 'getOutboundTurnId'>;
  /** Applies a phone's answer to a question. Returns false if nobody waits for it any more. */
  answer: (sessionId: string, message: JsonRpcMessage) => boolean | Promise<boolean>;
  /** Takes the user's feedback. Returns false for any other message. */
  acceptFeedback: (sessionId: string, message: JsonRpcMessage) => boolean;
  publishQueue: (sessionId: string) => void;
  log: CategoryLogger;
}

interface Prompt {
  /** The turn's id in the log. */
  operationId: string;
  params: Record<string, unknown>;
  /** Whether the personal assistant has written it. */
  isFromAssistant?: boolean;
}

export interface PromptReceipt {
  turnId: string;
  /** Whether the message waits for another turn. */
  queued: boolean;
}

/** Carries out what a phone asks of a session, with the rights of its user. */
export class PromptDispatcher implements AcpDispatcher {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Submits a prompt. The same operation never runs twice. */
  async prompt(
    sessionId: string,
    { operationId, params, isFromAssistant = false }: Prompt,
  ): Promise<PromptReceipt> {
    const { submitter, sessions, inputs, host, logs, publishQueue } = this.#deps;
    const { prompt, promptReminders } = splitRemotePrompt(params);
    const links = parseRemoteAttachmentBlocks(params);
    if (prompt === '' && links.length === 0) throw invalidRequest('the prompt is empty', 'prompt');
    const subChatId = requireSubChatId(sessionId);
    const files = await Promise.all(links.map((link) => toFilePart(sessionId, link)));
    const literal = !mentionsOnlySkills(prompt);
    const text: UserMessagePart = { type: 'text', text: prompt, ...(literal && { literal }) };
    const userMessageId = toInputId(sessionId, operationId);
    // A repeated message has its place in the queue already.
    if (!inputs.getSubmission(userMessageId)) {
      if (isFromAssistant) assertSessionIdle(sessionId, { sessions, inputs });
      else if (sessions.hasPendingExecution(subChatId))
        assertQueueHasRoom(inputs.getSnapshot(subChatId));
    }
    await host.activateSession({ sessionId });
    // The turn waits for nobody. Its events are kept until the log is open.
    logs.open(sessionId).catch(() => {});
    const request: TurnRequest = {
      chatId: sessionId,
      subChatId,
      source: 'mobile-remote',
      userMessageId,
      prompt,
      userMessageParts: prompt === '' ? files : [text, ...files],
      mode: getSubChatById(subChatId)?.mode === 'plan' ? 'plan' : 'agent',
      ...(promptReminders && { runtimeReminders: promptReminders }),
      ...(isFromAssistant && { userMessageMetadata: assistantMessage }),
      callerContext: { promptRequestId: operationId, externalTurnId: operationId },
    };
    const { queued, outcome } = await submitter.submit(request).catch((error: unknown) => {
      void host.reclaimIdle(sessionId);
      throw toResumeError(error);
    });
    void outcome.then((end) => {
      if (end.type === 'input.discarded') {
        // The message was removed at the computer, so no turn will answer it.
        const result = { stopReason: 'cancelled' };
        logs.append(sessionId, { jsonrpc: '2.0', id: operationId, result }, operationId);
      }
      return host.reclaimIdle(sessionId);
    });
    if (queued) publishQueue(sessionId);
    return { turnId: operationId, queued };
  }

  startFirstTurn(
    sessionId: string,
    { operationId, prompt }: NonNullable<CreateSessionRequest['initialTurn']>,
  ): Promise<PromptReceipt> {
    return this.prompt(sessionId, { operationId, params: { prompt } });
  }

  async dispatchAcp({
    context,
    sessionId,
    operationId,
    jsonRpcMessage,
  }: DispatchAcpRequest): Promise<unknown> {
    const { queue, acceptFeedback, publishQueue } = this.#deps;
    if (!('method' in jsonRpcMessage)) return this.#answer(sessionId, jsonRpcMessage);
    if (acceptFeedback(sessionId, jsonRpcMessage)) return { accepted: true };
    const { method, params = {} } = jsonRpcMessage;
    const isFromAssistant = context.actorType === 'personal_assistant';
    switch (method) {
      case SESSION_METHOD.prompt:
        return this.prompt(sessionId, { operationId, params, isFromAssistant });
      case SESSION_METHOD.cancel:
        return { stopped: await this.#stop(requireSubChatId(sessionId), params.turnId) };
      case SESSION_METHOD.answer:
        return this.#answer(sessionId, jsonRpcMessage);
      case 'session/queue_resume':
        try {
          await queue.resumeQueue(requireSubChatId(sessionId));
        } catch (error) {
          throw toResumeError(error);
        }
        publishQueue(sessionId);
        return {};
      case 'session/queue_remove': {
        if (typeof params.inputId !== 'string') {
          throw invalidRequest('inputId must be a string', 'inputId');
        }
        const subChatId = requireSubChatId(sessionId);
        const removed = await queue.removeQueuedMessage(subChatId, params.inputId);
        publishQueue(sessionId);
        return { removed };
      }
      default:
        throw new DesktopSessionSdkError(
          'UNIMPLEMENTED',
          'UNSUPPORTED_OPERATION',
          'the message is not supported by this host',
        );
    }
  }

  /** Stops the running turn. If the phone names another one, that has ended before the request arrived. */
  async #stop(subChatId: string, shownTurnId: unknown): Promise<boolean> {
    const { sessions, logs } = this.#deps;
    const turnId = logs.getOutboundTurnId(subChatId) ?? shownTurnId;
    if (shownTurnId !== undefined && shownTurnId !== turnId) return false;
    return sessions.stopByUser(subChatId);
  }

  async #answer(sessionId: string, message: JsonRpcMessage): Promise<{ accepted: true }> {
    const checked = await protectAnswer(sessionId, message);
    if (await this.#deps.answer(sessionId, checked)) return { accepted: true };
    throw new DesktopSessionSdkError(
      'FAILED_PRECONDITION',
      'QUESTION_CLOSED',
      'the question is no longer open',
    );
  }
}

/** The message box of another computer offers skills. Other mentions could lead to files outside the task. */
function mentionsOnlySkills(prompt: string): boolean {
  const mentions = findMentionTokens(prompt);
  return mentions.length > 0 && mentions.every(({ kind }) => kind === 'skill');
}

/** What the user has typed as an answer is checked for secrets, like their messages. */
async function protectAnswer(sessionId: string, message: JsonRpcMessage): Promise<JsonRpcMessage> {
  if (!('method' in message) || !message.params?.answerTexts) return message;
  const sender = { origin: 'mobile-remote', isUnattended: true };
  const { answerTexts: typed } = message.params;
  const answerTexts = await protectTyped(typed, requireSubChatId(sessionId), sender);
  return { ...message, params: { ...message.params, answerTexts } };
}

export function requireSubChatId(sessionId: string): string {
  const subChatId = findLatestSubChatId(sessionId);
  if (subChatId === undefined) throw sessionNotFound(sessionId, 'no sub chat for this session');
  return subChatId;
}

/** Returns the same id for a repeated operation, also after a restart. */
export function toInputId(sessionId: string, operationId: string): string {
  const digits = sha256Hex(JSON.stringify([sessionId, operationId]));
  return digits.replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*$/, '$1-$2-8$3-8$4-$5');
}

/** Resolves a link to a file of the session's workspace. Phones name no other files of this computer. */
async function toFilePart(sessionId: string, link: AttachmentLink): Promise<UserMessagePart> {
  const refuse = (): Error =>
    invalidRequest(`resource_link attachment uri is unusable: ${link.name}`);
  const [, workspaceId, encoded] = /^dovri-artifact:\/\/([\w-]+)\/([^?#]+)$/.exec(link.uri) ?? [];
  const workspace = workspaceId === undefined ? undefined : findWorkspace(workspaceId);
  const root = readWorkspaceRoot(sessionId);
  if (workspace?.root !== root) throw refuse();
  const member = resolveWorkspaceMemberPath(root, decodeURIComponent(encoded!));
  if (!member.ok) throw refuse();
  const filePath = await authorizeExistingPath(member.path, [root]).catch(() => undefined);
  if (filePath === undefined) throw refuse();
  const filename = fileNameOf(filePath);
  return { type: 'data-file', data: { filename, filePath, mediaType: link.mimeType } };
}
