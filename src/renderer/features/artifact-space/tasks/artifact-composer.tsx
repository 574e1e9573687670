import { atom, useAtomValue, useStore } from 'jotai';
import { useEffect, useEffectEvent, useRef } from 'react';
import { DraftAnnotations } from '#renderer/platform/composer/draft-annotations.tsx';
import type { PreviewReference } from '#renderer/platform/annotations/reference.ts';
import { Composer } from '#renderer/platform/composer/composer.tsx';
import {
  draftAtom,
  draftInTask,
  emptyDraft,
  useDraft,
  useMoveDraft,
} from '#renderer/platform/composer/draft.ts';
import {
  buildMessageParts,
  type OutgoingMessage,
} from '#renderer/platform/composer/message-parts.ts';
import { ModelMenu } from '#renderer/platform/composer/model-menu.tsx';
import { PermissionMenu } from '#renderer/platform/composer/permission-menu.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { isConnectionLost } from '#renderer/platform/rpc/error-classifiers.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { ArtifactItem } from '#shared/artifact-space/records.ts';
import { useArtifactSpace } from '../page/space-context.ts';
import { type DraftOwner, useDraftOwner } from '../page/space-scope.ts';
import {
  ArtifactTaskHandleRegistry,
  type CreationSteps,
  prepareArtifactConversationDraft,
  rejectPendingArtifactTask,
  type TaskHandle,
} from './artifact-tasks.ts';
import { resolveAttachment } from './attachments.ts';
import { artifactTaskRecoveryMode } from './recovery.ts';
import { ArtifactSendStatusBanner } from './send-status-banner.tsx';
import { useSendState } from './use-send-state.ts';

const registryAtom = atom(() => new ArtifactTaskHandleRegistry());

export function draftOfArtifact({ id }: ArtifactItem): string {
  return `artifact:${id}`;
}

interface Props {
  item: ArtifactItem;
  onFocusAnnotation: (reference: PreviewReference) => void;
}

/** Starts a task whose first message has the artifact attached. */
export function ArtifactComposer(props: Props) {
  const owner = useDraftOwner();
  // A reserved draft belongs to the app mode that it was made in.
  return owner && <OwnedComposer key={owner.namespaceKey} {...props} owner={owner} />;
}

function OwnedComposer({ item, onFocusAnnotation, owner }: Props & { owner: DraftOwner }) {
  const draftName = draftOfArtifact(item);
  const [{ modelLevel }, setDraft] = useDraft(draftName);
  const { send, reserve, status } = useArtifactTask(item, owner, modelLevel);
  const { chats } = usePageSession().rpc;
  return (
    <div className="mx-auto w-full max-w-[43rem] shrink-0 space-y-2 px-4 py-3">
      <ArtifactSendStatusBanner {...status} />
      <Composer
        conversation={draftName}
        placeholder={t('artifactSpace.askPlaceholder')}
        header={<DraftAnnotations draftName={draftName} onOpen={onFocusAnnotation} />}
        onSend={send}
        onUpload={async (upload) =>
          chats.saveUpload.mutate({ subChatId: (await reserve()).subChatId, ...upload })
        }
        startMenus={<PermissionMenu />}
        endMenus={
          <ModelMenu
            modelKey={modelLevel}
            onChange={(next) => setDraft((now) => ({ ...now, modelLevel: next }))}
          />
        }
      />
    </div>
  );
}

function useArtifactTask(item: ArtifactItem, owner: DraftOwner, modelLevel: string | undefined) {
  const session = usePageSession();
  const { procedures, track, isCurrent } = useArtifactSpace();
  const registry = useAtomValue(registryAtom);
  const store = useStore();
  const moveDraft = useMoveDraft();
  const { state, follow } = useSendState();
  const reserved = useRef<ReturnType<typeof prepareArtifactConversationDraft>>(undefined);
  const { identityKey } = session.scope;
  const { scope } = owner;
  const scopeKey = JSON.stringify(scope);
  const draftName = draftOfArtifact(item);
  const recovery = artifactTaskRecoveryMode(owner, item.id);

  const steps: CreationSteps = {
    async stageFirstTurn({ request }) {
      await session.rpc.chats.submitSessionDraftFirstTurn.mutate(request);
      recovery.saveDraftId(undefined);
      track('ARTIFACT_SPACE_RESULT', { action: 'start_chat', result: 'success', source: 'detail' });
    },
    preserveInput({ request, submissionId }) {
      // After a reload, the message that was being sent is back in the draft.
      store.set(draftAtom(identityKey, draftName), (draft) =>
        draft.userMessageId === submissionId ? emptyDraft : draft,
      );
      moveDraft(draftName, draftInTask(request.chatId, request.subChatId), submissionId);
    },
  };
  const submit = async (handle: TaskHandle): Promise<void> => {
    const submission = follow(registry.submitArtifactTask(handle, steps));
    const { request } = await submission.catch((error: unknown) => {
      // Without an answer the task may exist, so the record is kept for the next start.
      if (session.isCurrent() && !isConnectionLost(error)) rejectPendingArtifactTask(handle);
      throw error;
    });
    mainNavigation.navigate(
      { type: 'chat', chatId: request.chatId, subChatId: request.subChatId },
      { isCurrent },
    );
  };
  const resume = (): void => {
    const handle = registry.resumeArtifactTask(scopeKey, item.id, recovery);
    if (handle) submit(handle).catch(showErrorToast);
  };
  const resumeAtMount = useEffectEvent(resume);
  useEffect(() => resumeAtMount(), []);

  const reserve = async () => {
    reserved.current ??= prepareArtifactConversationDraft(
      session.rpc.chats,
      isCurrent,
      recovery.readDraftId(),
    );
    const { record } = await reserved.current.catch((error: unknown) => {
      reserved.current = undefined;
      throw error;
    });
    recovery.saveDraftId(record.subChatId);
    return { chatId: record.chatId, subChatId: record.subChatId };
  };
  const send = async (message: OutgoingMessage): Promise<void> => {
    const attachments = [await resolveAttachment(procedures, item)];
    const userMessageParts = [
      ...message.userMessageParts,
      ...buildMessageParts({ text: '', mentions: [], attachments }),
    ];
    const request = { ...(await reserve()), ...message, userMessageParts, modelLevel, cwd: '' };
    const pending = { submissionId: message.userMessageId, request, scope, finishedSteps: [] };
    await submit({
      scopeKey,
      itemId: item.id,
      pending,
      recovery,
      phase: 'prepared',
      resumed: false,
    });
  };
  return { send, reserve, status: { state, isCurrent, onQuery: resume } };
}
