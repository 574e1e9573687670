import { realpath } from 'node:fs/promises';
import * as z from 'zod';
import type { TurnPolicyContributor } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { resolveRoots } from '#main/lib/data/workspaces/authorize-path.ts';
import { readChatDirectories } from '#main/lib/data/workspaces/chat-directories.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { delegatedMessage, guestsTaskMessage } from '#shared/messages/foreign-messages.ts';
import type { TaskCaller } from './task-caller.ts';

/** Ends a chain of tasks that start, or write to, each other. */
const maxDepth = 3;

/** An account on a chat platform. The caller context of a turn names the one that has written to the agent. */
export const chatAccountSchema = z.object({
  channelId: z.string().min(1),
  senderId: z.string().min(1),
  senderStaffId: z.string().optional(),
});

export type ChatAccount = z.infer<typeof chatAccountSchema>;

/** Travels with each turn that one task submits to another. */
const delegationSchema = z.object({
  senderChatId: z.string(),
  depth: z.int(),
  allowedTools: z.array(z.string()).readonly().optional(),
  disallowedTools: z.array(z.string()).readonly(),
  skills: z.array(z.string()).readonly().optional(),
  mayAsk: z.boolean(),
  /** Who has asked for the sender's turn. An input from before this was recorded gets the fewest rights. */
  requester: z.enum(['owner', 'guest', 'application', 'schedule']).catch('guest'),
  steeredBy: z.string().optional(),
  chatAccount: chatAccountSchema.optional(),
});

type Delegation = z.infer<typeof delegationSchema>;

/** Returns the account on a chat platform that has asked for a turn, also through other tasks. */
export function findChatAccount(
  callerContext: RunningTurn['callerContext'],
): ChatAccount | undefined {
  return (
    chatAccountSchema.safeParse(callerContext).data ??
    delegationSchema.safeParse(callerContext?.delegation).data?.chatAccount
  );
}

/** Returns the restrictions that the turn passes on. Throws if the chain of tasks is too long. */
export function delegate({ chatId, policy, callerContext }: RunningTurn): Delegation {
  const depth = (delegationSchema.safeParse(callerContext?.delegation).data?.depth ?? 0) + 1;
  if (depth > maxDepth) throw new Error('Tasks are nested too deeply. Do this work yourself');
  const { allowedTools, disallowedTools, skills, approvals, requester, steeredBy } = policy;
  return {
    senderChatId: chatId,
    depth,
    disallowedTools,
    mayAsk: approvals.answeredBy !== 'none',
    requester,
    chatAccount: findChatAccount(callerContext),
    ...(steeredBy !== undefined && { steeredBy }),
    ...(allowedTools && { allowedTools }),
    ...(skills && { skills }),
  };
}

/** Returns the metadata of a message that the turn's agent sends to another task. */
export function describeSender({ policy }: RunningTurn) {
  return policy.requester === 'guest' ? guestsTaskMessage : delegatedMessage;
}

/** Returns whether the turn was submitted by a task that works for somebody else than the signed-in user. */
export function isDelegatedByOther(callerContext: RunningTurn['callerContext']): boolean {
  if (callerContext?.delegation === undefined) return false;
  return delegationSchema.safeParse(callerContext.delegation).data?.requester !== 'owner';
}

/** Limits a delegated turn to what its sender may do. */
export const applyDelegation: TurnPolicyContributor = (policy, { callerContext, source }) => {
  if (callerContext?.delegation === undefined) return policy;
  const { allowedTools, disallowedTools, skills, mayAsk, requester, steeredBy } =
    delegationSchema.parse(callerContext.delegation);
  return {
    ...policy,
    // In a chat app, the rights also depend on who reads the answer.
    ...(source !== 'im' && { requester }),
    ...(steeredBy !== undefined && { steeredBy }),
    disallowedTools: [...policy.disallowedTools, ...disallowedTools],
    ...(allowedTools && { allowedTools: intersect(allowedTools, policy.allowedTools) }),
    ...(skills && { skills: intersect(skills, policy.skills) }),
    ...(!mayAsk && { approvals: { answeredBy: 'none' } }),
  };
};

function intersect(inherited: readonly string[], own: readonly string[] | undefined): string[] {
  return inherited.filter((name) => own?.includes(name) ?? true);
}

/**
 * Returns the real paths of the directories. Throws unless each is one of the caller's own folders. The caller's commands
 * could replace a folder inside by a link, and the other task would work where that leads.
 */
export async function authorizeWorkDirectories(
  caller: TaskCaller,
  requested: readonly string[],
): Promise<string[]> {
  if (requested.length === 0) return [];
  const own = readChatDirectories(caller.chatId);
  const roots = [
    own?.worktreePath,
    own?.outputDirectory,
    ...(own?.additionalDirectories ?? []),
  ].filter((root) => typeof root === 'string');
  const ownFolders = await resolveRoots(roots);
  const directories = await Promise.all(requested.map((directory) => realpath(directory)));
  caller.assertCurrent();
  if (!directories.every((directory) => ownFolders.includes(directory))) {
    const list = ownFolders.join(', ');
    throw new Error(`Choose from ${list}, and name the folder inside it in the prompt`);
  }
  for (const directory of directories) assertIdentityFileAccess(directory);
  return [...new Set(directories)];
}
