import { isDeepStrictEqual } from 'node:util';
import { readNativeManagement } from '#main/lib/data/chats/managed-conversations.ts';
import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { Contributions } from '../contributions.ts';

interface PolicyRequest {
  chatId: string;
  subChatId: string;
}

interface ExecutionConstraints {
  /** Throws if the constraints no longer hold. Call it before acting on them. */
  assertCurrent: () => void;
  [constraint: string]: unknown;
}

/** Registered by a feature that owns conversations. It returns undefined for those of other owners. */
interface ManagedPolicyContribution {
  resolvePolicy: (request: PolicyRequest) => Promise<Partial<TurnPolicy> | undefined>;
  resolveExecutionConstraints?: (request: PolicyRequest) => ExecutionConstraints | undefined;
}

/** Asks the owners of managed conversations how their turns may run. A turn without an answer does not run. */
export class ManagedConversationPolicies {
  readonly #contributions = new Contributions<ManagedPolicyContribution>();

  register(contribution: ManagedPolicyContribution): Dispose {
    return this.#contributions.register(contribution);
  }

  /** Returns undefined if the conversation is not managed. */
  async resolveConversationAgentPolicy(
    request: PolicyRequest,
  ): Promise<Partial<TurnPolicy> | undefined> {
    if (!findRequested(request)) return undefined;
    for (const { resolvePolicy } of this.#contributions.all) {
      const policy = await resolvePolicy(request);
      if (policy) return policy;
    }
    const reason = 'Managed conversation Agent policy is unavailable';
    throw new AgentCapabilityError('RUNTIME_UNAVAILABLE', reason);
  }

  /** Returns undefined if the conversation is not managed. The constraints lapse if it or its owner changes. */
  resolveConversationAgentExecutionConstraints(
    request: PolicyRequest,
  ): Readonly<ExecutionConstraints> | undefined {
    const conversation = findRequested(request);
    if (!conversation) return undefined;
    for (const contribution of this.#contributions.all) {
      const constraints = contribution.resolveExecutionConstraints?.(request);
      if (!constraints) continue;
      constraints.assertCurrent();
      const assertCurrent = (): void => {
        const isSame = isDeepStrictEqual(findManagedConversation(request.subChatId), conversation);
        if (!isSame || !this.#contributions.all.includes(contribution)) throw noConstraints();
        constraints.assertCurrent();
      };
      return Object.freeze({ ...constraints, assertCurrent });
    }
    throw noConstraints();
  }
}

function findManagedConversation(subChatId: string) {
  const chatId = findChatIdOfSubChat(subChatId);
  const management = chatId ? readNativeManagement(chatId) : undefined;
  return management?.subChatId === subChatId ? { chatId, management } : undefined;
}

function findRequested({ chatId, subChatId }: PolicyRequest) {
  const conversation = findManagedConversation(subChatId);
  if (conversation && conversation.chatId !== chatId) {
    throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Managed conversation target changed');
  }
  return conversation;
}

function noConstraints(): AgentCapabilityError {
  const reason = 'Managed conversation execution constraints are unavailable';
  return new AgentCapabilityError('RUNTIME_UNAVAILABLE', reason);
}
