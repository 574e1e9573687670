import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { parseArguments } from '#main/lib/host-tools/registry/tool-results.ts';
import { redactedSecret, redactSecrets } from '#main/lib/security/vault/redact-secrets.ts';
import { errorMessage } from '#shared/errors.ts';
import type { MemoryTarget } from '#shared/memory/memory-records.ts';
import { agentWriteStarting } from '../memory-events.ts';
import { awarenessMutationJobLock } from '../mutation-lock.ts';
import { removeFromBackups } from '../store/reflection-backup.ts';
import { findStrictRuleRefusal, type RatedEntry } from '../store/strict-rules.ts';
import { DEFAULT_AGENT_NAME } from '../store/awareness-paths.ts';
import { computeEntryMetaHash, getEntryMetaMap, setEntryMeta } from '../store/entry-meta.ts';
import { AwarenessIdentityContext } from '../store/identity-context.ts';
import { MemoryStore } from '../store/memory-store.ts';
import { memoryFileNames, type StoreResponse } from '../store/store-response.ts';
import { scanMemoryContent } from '../store/threat-scan.ts';
import {
  buildChatBlock,
  containsChatAnchor,
  getDailyNoteId,
  getTodayDate,
  replaceOrAppend,
  updateDailyNote,
} from './daily-notes.ts';
import {
  makeReplaySummary,
  type MemoryMutation,
  type MemoryWriteContext,
  memoryWriteSchema,
  type MutationResult,
  toMutationResult,
} from './mutation.ts';
import { quoteUser } from './own-words.ts';
import { completeAppliedMutation } from './write-activity.ts';

const maxOperations = 500;
const ownWordsOnly =
  'Only what the user has said is remembered. Quote their sentence word for word, or leave it out.';
const operations = new Map<string, Promise<MutationResult>>();

/** Changes the memory as the model asks. Invalid arguments are rejected; a repeated call changes nothing. */
export async function handleMemoryWrite(
  input: Record<string, unknown>,
  context: MemoryWriteContext,
): Promise<MutationResult> {
  const { operationId } = context;
  if (operationId === undefined) return mutate(input, context);
  // Engines count their calls anew after a restart, so the same id is a repetition only with the same arguments.
  const { writer, subChatId, correlationId } = context;
  const owner = getChatIdentityScope()?.identityKey;
  const key = canonicalJsonDigest([owner, writer, subChatId, correlationId, operationId, input]);
  const earlier = operations.get(key);
  if (earlier) return makeReplaySummary(await earlier);
  const result = mutate(input, context);
  operations.set(key, result);
  if (operations.size > maxOperations) operations.delete(operations.keys().next().value!);
  result.catch(() => operations.delete(key));
  return result;
}

async function mutate(
  input: Record<string, unknown>,
  context: MemoryWriteContext,
): Promise<MutationResult> {
  let mutation: MemoryMutation;
  try {
    const { old_text: oldText, ...rest } = parseArguments(memoryWriteSchema, input);
    mutation = { ...rest, oldText, chatId: context.sourceChatId };
  } catch (error) {
    const target = memoryWriteSchema.shape.target.safeParse(input.target).data ?? 'memory';
    return rejected(target, errorMessage(error));
  }
  const refusal = await findRefusal(mutation, context);
  if (refusal) return rejected(mutation.target, refusal);
  const run = async (): Promise<MutationResult> => {
    // While this has waited for another job, the user may have deleted the task.
    context.assertWriteAllowed?.();
    return mutation.target === 'daily'
      ? mutateDailyMemory(mutation, context)
      : mutateStructuredMemory({ ...mutation, target: mutation.target }, context);
  };
  if (context.writer !== 'agent') {
    const { mutationLease } = context;
    return awarenessMutationJobLock.runWithOptionalLease(DEFAULT_AGENT_NAME, mutationLease, run);
  }
  // The user is waiting. The lock files keep the entries safe while a background job still runs.
  agentWriteStarting.emit();
  return run();
}

/**
 * Returns why the change must not be made. Every later task is told the entries, so without a question only the user's own
 * sentences become one, none is forgotten, and no strict rule is touched: files, messages and notes of other tasks may suggest
 * anything.
 */
async function findRefusal(
  mutation: MemoryMutation,
  { writer, subChatId, confirm }: MemoryWriteContext,
): Promise<string | undefined> {
  const { action, target, title = '' } = mutation;
  // Tasks read the daily notes only when they look something up, and a reflection is given nothing but entries.
  const isTold = target !== 'daily' && writer !== 'reflection';
  const entry = action === 'remove' ? undefined : mutation.content;
  const quote = isTold && entry && subChatId ? quoteUser(entry, subChatId) : undefined;
  if (quote) mutation.content = quote;
  const text = `${title}\n${mutation.content ?? ''}`;
  if (redactSecrets(text) !== text || text.includes(redactedSecret)) {
    return 'Passwords, keys and other secrets are never remembered, because every later task would send them to its model. Save the fact without the secret, if it is of use.';
  }
  if (!isTold) return undefined;
  const earlier = await findEarlierEntry(target, mutation);
  if (quote && (earlier?.importance !== 'critical' || !confirm)) {
    // The outdated entry stays until a reflection merges the two, because a text may have chosen it.
    mutation.action = 'add';
    return undefined;
  }
  if (!earlier && !entry) return undefined;
  if (!quote && mutation.importance === 'critical') mutation.importance = 'normal';
  if (!confirm && entry) return ownWordsOnly;
  const isApproved = await confirm?.({ content: quote ?? entry, replaced: earlier?.text });
  // Another entry may hold the same words by now.
  if (earlier) mutation.oldText = earlier.text;
  return isApproved ? undefined : 'The user has not agreed to this change.';
}

/** Returns the entry that is really there. What the model calls the earlier text may be the foreign text itself. */
async function findEarlierEntry(
  target: MemoryTarget,
  { action, oldText = '' }: MemoryMutation,
): Promise<RatedEntry | undefined> {
  const needle = oldText.trim();
  if (action === 'add' || needle === '') return undefined;
  const entries = await readRatedEntries(MemoryStore.getInstance(), target);
  return entries.find(({ text }) => text.includes(needle));
}

async function mutateStructuredMemory(
  mutation: MemoryMutation & { target: MemoryTarget },
  context: MemoryWriteContext,
): Promise<MutationResult> {
  const store = MemoryStore.getInstance();
  if (store.loadedProjection === '') await store.loadFromDisk();
  const { action, target, content } = mutation;
  if (context.writer === 'reflection') {
    const refusal = findStrictRuleRefusal(await readRatedEntries(store, target), mutation);
    if (refusal) return rejected(target, refusal);
  }
  const intent =
    context.writer === 'host-sink' && action !== 'remove'
      ? memoryCapacityIntent(mutation)
      : undefined;
  const response =
    (intent && store.priorCapacityError(target, intent)) ||
    (await applyToStore(store, mutation, context, intent));
  const bytes = store.getByteCount(target);
  const result = toMutationResult(response, {
    entryCount: store.getEntries(target).length,
    usage: { bytes, limitBytes: store.getByteLimit(target) },
  });
  if (result.outcome !== 'applied') return result;
  if (response.removed !== undefined && context.writer !== 'reflection') {
    await removeFromBackups(store.agentName, [response.removed]);
  }
  if (context.subChatId && content && action !== 'remove') {
    const source = { sourceSubChatId: context.subChatId };
    await setEntryMeta(store.agentName, content.trim(), source, target);
  }
  completeAppliedMutation(mutation, context, memoryFileNames[target]);
  return result;
}

async function readRatedEntries(store: MemoryStore, target: MemoryTarget): Promise<RatedEntry[]> {
  await store.loadFromDisk();
  const entries = store.getEntries(target);
  const meta = await getEntryMetaMap(store.agentName, entries, target);
  return entries.map((text) => ({
    text,
    importance: meta.get(computeEntryMetaHash(text))?.importance,
  }));
}

function applyToStore(
  store: MemoryStore,
  { action, target, content, oldText, importance }: MemoryMutation & { target: MemoryTarget },
  { assertWriteAllowed }: MemoryWriteContext,
  intent: string | undefined,
): Promise<StoreResponse> {
  switch (action) {
    case 'add':
      return store.add(target, content, importance, assertWriteAllowed, intent);
    case 'replace':
      return store.replace(target, oldText, content, importance, intent);
    case 'remove':
      return store.remove(target, oldText);
  }
}

async function mutateDailyMemory(
  mutation: MemoryMutation,
  context: MemoryWriteContext,
): Promise<MutationResult> {
  const identity = new AwarenessIdentityContext();
  const content = (mutation.content ?? '').trim();
  const chatId = (mutation.chatId ?? '').trim();
  const refusal = findDailyRefusal(mutation.action, content, chatId);
  if (refusal) return rejected('daily', refusal);
  const date = getTodayDate();
  const noteId = getDailyNoteId(chatId, context.subChatId);
  const block = buildChatBlock(noteId, mutation.title ?? '', content);
  const isChanged = await updateDailyNote(
    date,
    (text) => replaceOrAppend(text, noteId, block),
    identity,
  );
  const result = { success: true, target: 'daily', date } as const;
  if (!isChanged) {
    return { ...result, outcome: 'no_change', message: 'Daily memory is already current.' };
  }
  completeAppliedMutation(mutation, context, `memory/${date}.md`);
  return { ...result, outcome: 'applied', message: 'Daily memory saved.' };
}

function findDailyRefusal(action: string, content: string, chatId: string): string | null {
  if (chatId === '') return 'A daily note belongs to a task, and this call has none.';
  if (action === 'remove' || content === '') {
    return 'content is required for a daily note. Send the complete note; it replaces the earlier one.';
  }
  if (containsChatAnchor(content)) return 'content must not contain "<!-- memory-chat:" lines.';
  return scanMemoryContent(content);
}

function memoryCapacityIntent({ action, target, content, oldText }: MemoryMutation): string {
  return canonicalJsonDigest([action, target, content?.trim(), oldText?.trim()]);
}

function rejected(target: MemoryMutation['target'], error: string): MutationResult {
  return { success: false, outcome: 'rejected', target, error };
}
