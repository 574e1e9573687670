import { isDeepStrictEqual } from 'node:util';
import { agentExecutionOwner } from '#main/lib/data/chats/core/chat-fields.ts';
import { readNativeManagement } from '#main/lib/data/chats/managed-conversations.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { Contributions } from '../contributions.ts';

interface PolicyRequest {
  chatId: string;
  subChatId: string;
  /** The application run that the turn belongs to, if an application has asked for it. */
  ownerRunId?: string | undefined;
}

/** What the owner of a conversation decides about its turns. What they may do without asking stays with the user. */
export type ManagedPolicy = Partial<
  Omit<
    TurnPolicy,
    'requester' | 'boundToIm' | 'hooksRevision' | 'executionEnvironment' | 'approvals'
  >
>;

interface ExecutionConstraints {
  /** Throws if the constraints no longer hold. Call it before acting on them. */
  assertCurrent: () => void;
  [constraint: string]: unknown;
}

/** Registered by a feature that owns conversations. It returns undefined for those of other owners. */
interface ManagedPolicyContribution {
  resolvePolicy: (request: PolicyRequest) => Promise<ManagedPolicy | undefined>;
  resolveExecutionConstraints?: (request: PolicyRequest) => ExecutionConstraints | undefined;
}

/** Asks the owners of managed conversations how their turns may run. A turn without an answer does not run. */
export class ManagedConversationPolicies {
  readonly #contributions = new Contributions<ManagedPolicyContribution>();

  register(contribution: ManagedPolicyContribution): Dispose {
    return this.#contributions.register(contribution);
  }

  /** Returns undefined if the conversation is not managed. */
  async resolveConversationAgentPolicy(request: PolicyRequest): Promise<ManagedPolicy | undefined> {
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

/** Returns the policy with the owner's decisions, which can add restrictions but lift none. */
export function applyManagedPolicy(policy: TurnPolicy, managed: ManagedPolicy): TurnPolicy {
  const { systemPromptAppend = [], disallowedTools = [], allowedTools, skills } = managed;
  return {
    ...policy,
    ...managed,
    systemPromptAppend: [...policy.systemPromptAppend, ...systemPromptAppend],
    disallowedTools: [...policy.disallowedTools, ...disallowedTools],
    ...(allowedTools && { allowedTools: restrict(allowedTools, policy.allowedTools) }),
    ...(skills && { skills: restrict(skills, policy.skills) }),
  };
}

function restrict(names: readonly string[], allowed: readonly string[] | undefined): string[] {
  return names.filter((name) => allowed?.includes(name) ?? true);
}

function findManagedConversation(subChatId: string) {
  const chatId = findChatIdOfSubChat(subChatId);
  if (!chatId) return undefined;
  const management = readNativeManagement(chatId);
  const owner = agentExecutionOwner.read(getChatRow(chatId));
  const isManaged = owner !== undefined || management?.subChatId === subChatId;
  return isManaged ? { chatId, management, owner } : undefined;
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
