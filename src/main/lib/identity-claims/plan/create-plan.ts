import { selectiveDigest } from '#main/lib/system/identity-startup/selective-digest.ts';
import type { SelectiveMigrationPlan } from '#main/lib/selective-migration/plan-records.ts';
import type { SelectivePreview } from './preview.ts';

interface PlanFacts {
  sourceId: string;
  accountRef: string;
  cutoverAt: number;
}

/** Turns a complete draft into the plan that the claim carries out. Every chat and task has an owner in it. */
export function createSelectivePlan(
  preview: SelectivePreview,
  facts: PlanFacts,
): SelectiveMigrationPlan {
  const { graph } = preview.source;
  const { snapshot, targets, digest } = preview.targets;
  const { claimantIdentityKey } = snapshot;
  const identityOf = (targetRef: string | null): string =>
    targets.get(targetRef ?? '') ?? claimantIdentityKey;

  const tasks = graph.tasks.map(({ id }) => ({
    id,
    identityKey: identityOf(preview.targetOf('tasks', id)),
  }));
  const taskOwners = new Map(tasks.map(({ id, identityKey }) => [id, identityKey]));
  const chatOfSubChat = new Map(graph.subChats.map(({ id, chatId }) => [id, chatId]));
  const runOwners = new Map<string, string>();
  for (const { taskId, chatId, subChatId } of graph.runs) {
    const chat = chatId ?? chatOfSubChat.get(subChatId ?? '');
    const owner = taskOwners.get(taskId);
    if (chat !== undefined && owner !== undefined) runOwners.set(chat, owner);
  }
  for (const { taskId, chatId } of graph.appExecutions ?? []) {
    const owner = taskOwners.get(taskId);
    if (owner !== undefined) runOwners.set(chatId, owner);
  }

  const chatsById = new Map(graph.chats.map((chat) => [chat.id, chat]));
  const ownerOf = (id: string, children: readonly string[] = []): string => {
    const chat = chatsById.get(id);
    // The channels themselves go to the claimant.
    if (!chat || chat.kind === 'im') return claimantIdentityKey;
    const owner = runOwners.get(id);
    if (owner !== undefined) return owner;
    const parent = chat.parentChatId;
    const hasParent = parent !== null && chatsById.has(parent) && !children.includes(parent);
    if (hasParent) return ownerOf(parent, [...children, id]);
    return identityOf(preview.targetOf('chats', id));
  };
  const chats = graph.chats.map(({ id }) => ({ id, identityKey: ownerOf(id) }));
  const extensions = preview.entries
    .filter(({ category }) => category === 'extensions')
    .map(({ id }) => ({ id, identityKey: identityOf(preview.targetOf('extensions', id)) }));
  return {
    version: 2,
    ...facts,
    snapshotDigest: selectiveDigest(graph),
    claimantIdentityKey,
    targetDigest: digest,
    targetIdentities: [...new Set(targets.values())],
    chats,
    tasks,
    ...(extensions.length > 0 && { extensions }),
  };
}
