import { useMutation } from '@tanstack/react-query';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { SkillSuggestion } from '#shared/memory/awareness-records.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { useRefreshSuggestions } from '../memory-changes.ts';
import { memoryFailures } from '../memory-failures.ts';

interface Place {
  chatId: string;
  subChatId: string;
}

const skillMention = '@[skill:host:create-skill]';

/** Returns a mutation that starts a task in which the agent writes the suggested skill, and opens it. */
export function useCarryOut() {
  const session = usePageSession();
  return useMutation({
    mutationFn: (suggestion: SkillSuggestion) => carryOut(session, suggestion),
    meta: { showsFailure: true },
    onError: (error) => showErrorToast(error, memoryFailures),
    onSettled: useRefreshSuggestions(),
  });
}

export function useDismiss() {
  const { awareness } = usePageSession().rpc;
  return useMutation({
    ...awareness.dismissSkillSuggestion.mutationOptions(),
    meta: { showsFailure: true },
    onError: (error) => showErrorToast(error, memoryFailures),
    onSettled: useRefreshSuggestions(),
  });
}

async function carryOut(session: PageSession, { id }: SkillSuggestion): Promise<void> {
  const { awareness, skills } = session.rpc;
  const { suggestion, hashValid, sourceChatId } = await awareness.getSkillSuggestion.query(id);
  const { skillName: name, sourceSubChatId } = suggestion;
  const isAgreed =
    hashValid ||
    (await confirm({
      title: t('memory.suggestion.changed.title', { name }),
      text: t('memory.suggestion.changed.text'),
      action: t('memory.suggestion.update'),
    }));
  if (!isAgreed) return;
  const { directory } = await skills.getCreationDirectory.query({ expectedScope: session.scope });
  const message = buildMessage(suggestion, directory);
  const source = sourceChatId && { chatId: sourceChatId, subChatId: sourceSubChatId };
  const place =
    (source && (await continueTask(session, source, message))) ||
    (await startTask(session, message));
  const { chatId } = place;
  await awareness.updateSuggestionStatus.mutate({
    id,
    status: 'evolving',
    evolutionChatId: chatId,
  });
  mainNavigation.navigate({ type: 'chat', ...place }, { isCurrent: () => session.isCurrent() });
}

/**
 * Continues a copy of the task that the suggestion comes from, because the agent learns the way of working from it.
 * Returns undefined if the task has no completed answer.
 */
async function continueTask(
  { rpc }: PageSession,
  source: Place,
  message: SkillMessage,
): Promise<Place | undefined> {
  const { messages } = await rpc.chats.listMessages.query({ subChatId: source.subChatId });
  const answer = messages.findLast(
    ({ role, metadata }) => role === 'assistant' && metadata?.taskStatus === 'completed',
  );
  if (!answer) return undefined;
  const { id: chatId, subChats } = await rpc.chats.fork.mutate({ ...source, messageId: answer.id });
  const place = { chatId, subChatId: subChats[0]!.id };
  await rpc.agent.submitMessage.mutate({ ...place, ...message });
  return place;
}

async function startTask({ rpc }: PageSession, message: SkillMessage): Promise<Place> {
  const { chatId, subChatId } = await rpc.chats.getOrCreateSessionDraft.mutate({ forceNew: true });
  await rpc.chats.submitSessionDraftFirstTurn.mutate({ chatId, subChatId, ...message });
  return { chatId, subChatId };
}

type SkillMessage = ReturnType<typeof buildMessage>;

function buildMessage({ skillName: name, summary, action }: SkillSuggestion, directory: string) {
  // The summary comes from a model, so it is marked literal and mentions nothing by itself.
  const words = ` ${t(`memory.suggestion.prompt.${action}`, { name, summary })}\n\n${t('memory.suggestion.prompt.folder')} `;
  const isMentionable = !/[\]\r\n]/.test(directory);
  const folder = isMentionable ? `@[folder:local:${directory}]` : directory;
  const userMessageParts: UserMessagePart[] = [
    { type: 'text', text: skillMention, editorBody: 'start' },
    { type: 'text', text: words, literal: true, editorBody: 'continue' },
    { type: 'text', text: folder, literal: !isMentionable, editorBody: 'continue' },
  ];
  if (action === 'create') {
    userMessageParts.push({
      type: 'skill-creation-request',
      version: 1,
      operation: 'create',
      skillId: 'host:create-skill',
      creationId: crypto.randomUUID(),
      entrySource: 'message_action',
    });
  }
  const prompt = words.trim();
  return {
    userMessageId: crypto.randomUUID(),
    prompt,
    cwd: '',
    mode: 'agent' as const,
    userMessageParts,
  };
}
