import { useCloudTaskStore } from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import { draftInTask, type Workplace } from '#renderer/platform/composer/draft.ts';
import type { OutgoingMessage } from '#renderer/platform/composer/message-parts.ts';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { findMentionTokens } from '#shared/messages/mention-tokens.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { isOfficeSkillMention } from '#shared/office-skills.ts';
import { useOpenCreated } from './use-start-task.ts';

interface Options {
  /** The model that the user has chosen for the task. */
  modeId: string | undefined;
  /** The user's other computer that runs the task. Without one, it runs in the background. */
  computer: Workplace['computer'];
  /** The project to which the task belongs. */
  projectId: string | undefined;
  /** Starts the task with the application instead. */
  startHere: (message: OutgoingMessage) => Promise<void>;
}

/** Returns a function that starts a task in the background or on another computer, and opens it. */
export function useStartBackgroundTask({ modeId, computer, projectId, startHere }: Options) {
  const { cloudTasks } = useRpc();
  const store = useCloudTaskStore();
  const openCreated = useOpenCreated(true);
  const getScope = async () =>
    store.getCapabilities()?.scope ?? (await cloudTasks.cloudCapabilities.query()).scope;
  const create = async (message: OutgoingMessage) => {
    const { createCloudTask } = await import('#renderer/platform/cloud-tasks/send-message.ts');
    const scope = await getScope();
    const taskId = await createCloudTask(cloudTasks, {
      scope,
      message,
      modeId,
      computerId: computer?.deviceId,
      projectId,
    });
    if (taskId === undefined) return undefined;
    await contributionRegistry.preloadView('background-task');
    const draftName = draftInTask(taskId, taskId, false);
    return { view: { type: 'background-task' as const, taskId }, draftName };
  };
  /** Returns whether the message needs something that only the application on this computer has. */
  const needsThisComputer = async (message: OutgoingMessage): Promise<boolean> => {
    const mentions = findExtensionMentions(message);
    if (computer) return mentions.length > 0 || !message.userMessageParts.every(isText);
    if (mentions.length === 0) return false;
    const { items } = await cloudTasks.resources
      .query({ scope: await getScope() })
      .catch(() => ({ items: [] }));
    const known = items.flatMap((item) => (item.canMention ? [item.serialized] : []));
    return mentions.some((mention) => !known.includes(mention));
  };
  return async (message: OutgoingMessage): Promise<void> => {
    if (!(await needsThisComputer(message))) return openCreated(message, create);
    const isHere = await confirm({
      ...(computer
        ? {
            title: t('taskEnvironment.localExtension.remoteTitle'),
            text: t('taskEnvironment.localExtension.remoteDescription', computer),
          }
        : {
            title: t('taskEnvironment.localExtension.cloudTitle'),
            text: t('taskEnvironment.localExtension.description'),
          }),
      action: t('taskEnvironment.localExtension.useLocal'),
    });
    if (!isHere) throw new DOMException('The user has cancelled', 'AbortError');
    return startHere(message);
  };
}

function isText({ type }: UserMessagePart): boolean {
  return type === 'text' || type === 'pasted-text-content';
}

/** Returns the mentions of skills, plugins and tools as they stand in the text. */
function findExtensionMentions({ userMessageParts }: OutgoingMessage): string[] {
  return userMessageParts.flatMap((part) => {
    if (part.type !== 'text' || part.literal) return [];
    return findMentionTokens(part.text)
      .filter(({ kind }) => ['skill', 'plugin', 'mcp-server'].includes(kind))
      .map(({ start, end }) => part.text.slice(start, end))
      .filter((mention) => !isOfficeSkillMention(mention));
  });
}
