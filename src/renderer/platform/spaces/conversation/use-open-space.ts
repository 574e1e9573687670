import { useStore } from 'jotai';
import { useState } from 'react';
import * as z from 'zod/mini';
import { pathOf, writeText } from '#renderer/platform/cloud-tasks/send-message.ts';
import { createDraftUpload } from '#renderer/platform/composer/attach-files.ts';
import type { FailureTexts } from '#renderer/platform/design/failure-text.ts';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { isConnectionLost } from '#renderer/platform/rpc/error-classifiers.ts';
import { ownStoredAtom } from '#renderer/platform/storage/page-storage.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import { errorCode } from '#shared/errors.ts';
import type { SpaceMessage } from '#shared/spaces/conversation.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { useSaveDriveFile } from '../drive/use-save-drive-file.ts';
import { toSpaceFileTab } from '../files/file-tabs.ts';
import type { ConversationMessage } from '../watch/conversation-messages.ts';
import { useCollaboration } from '../watch/use-collaboration.ts';
import { answerQuestion } from './answer-question.ts';
import { uploadAttachments } from './attach-files.ts';
import {
  createSpaceActions,
  type SpaceActions,
  type SpaceControls,
  type WrittenMessage,
} from './space-actions.ts';
import { type ShownSpace, SpaceMessages } from './space-messages.ts';
import { createSpaceSource } from './space-source.ts';
import { findProduct } from './transcript.ts';
import { TurnControl } from './turn-control.ts';

export interface OpenSpaceOptions {
  scope: SpaceScope;
  space: ShownSpace;
  /** Replaces what happens when the user sends, stops or tries again. */
  createActions?: (controls: SpaceControls) => SpaceActions;
}

type SpaceFile = SpaceMessage['files'][number];

const isForAssistantAtom = ownStoredAtom('space-audience', z.boolean(), true);
/** Lasts as long as the text in the message box. */
const replyAtom = ownStoredAtom('space-reply', z.nullable(z.string()), null);

const failures: FailureTexts = {
  IM_SEND_FAILED: 'spaceChat.sendFailed',
  SPACE_UPLOAD_FAILED: 'spaceChat.uploadFailed',
  STOP_FAILED: 'spaceChat.stopFailed',
};

/** Creates what the conversation needs, once. */
export function useOpenSpace({
  scope,
  space,
  createActions = createSpaceActions,
}: OpenSpaceOptions) {
  const client = useCollaboration();
  const session = usePageSession();
  const panel = useTaskPanel(space.id);
  const store = useStore();
  const save = useSaveDriveFile();
  const [open] = useState(() =>
    createOpenSpace({ scope, space, createActions, client, session, panel, store, save }),
  );
  return open;
}

interface Surroundings extends Required<OpenSpaceOptions> {
  client: ReturnType<typeof useCollaboration>;
  session: PageSession;
  panel: ReturnType<typeof useTaskPanel>;
  store: ReturnType<typeof useStore>;
  save: ReturnType<typeof useSaveDriveFile>;
}

function createOpenSpace(surroundings: Surroundings) {
  const { scope, space, createActions, client, session, panel, store, save } = surroundings;
  const { collaboration, collaborationSpace } = session.rpc;
  const { id: spaceId, conversation_id: conversationId } = space;
  const messages = new SpaceMessages({ client, rpc: collaboration, space });
  const turn = new TurnControl({ client, messages, space });
  const actions = createActions({
    messages,
    turn,
    upload: (paths) => uploadAttachments(collaborationSpace, { scope, spaceId }, paths),
  });
  const owner = `${session.scope.identityKey}:${spaceId}`;
  const replyToAtom = replyAtom(owner);
  const audience = isForAssistantAtom(owner);
  const contextOf = ({ collection }: SpaceFile) => ({ scope, spaceId, collection });
  const openFile = (file: SpaceFile): void =>
    panel.open(toSpaceFileTab(contextOf(file), { id: file.entryId, name: file.name }));
  const findFile = (path: string): SpaceFile | undefined =>
    findProduct(messages.getView().state?.messages ?? [], path);
  const send = createSender({ messages, turn, actions, conversationId });
  const source = {
    ...createSpaceSource({
      conversationId,
      messages,
      hasNames: space.kind === 'team',
      async send({ userMessageId: commandId, userMessageParts: parts }) {
        const replyTo = store.get(replyToAtom);
        await send({
          commandId,
          text: writeText(parts, ['task']),
          files: [],
          paths: parts.flatMap(pathOf),
          replyTo,
          isForAssistant: store.get(audience),
        });
        // The user may have begun another reply while files were uploaded.
        if (store.get(replyToAtom) === replyTo) store.set(replyToAtom, null);
      },
      stop: () => explain(actions.stop(), turn),
      answer: (question, response) =>
        answerQuestion({ rpc: collaboration, messages, space }, question, response),
      async openFile(path) {
        const file = findFile(path);
        if (file) openFile(file);
      },
      async saveFile(path) {
        const file = findFile(path);
        if (file) await save(contextOf(file), file.entryId).catch(showErrorToast);
      },
    }),
    // The assistant takes no message then.
    ...(space.kind === 'assistant' && { busyPlaceholder: t('spaceChat.busy') }),
    saveUpload: createDraftUpload(session.rpc),
  };
  const place = {
    space,
    scope,
    client,
    messages,
    retry: actions.retry,
    repeat: ({ text, files, replyTo }: ConversationMessage) =>
      send({
        commandId: crypto.randomUUID(),
        text,
        files,
        paths: [],
        replyTo,
        isForAssistant: true,
      }),
    replyToAtom,
    isForAssistantAtom: audience,
    openFile,
  };
  const chat = { id: spaceId, worktreePath: null, hasPrivateWorkspace: false, channel: null };
  const subChat = { id: conversationId, mode: 'agent' as const, modelLevel: null };
  return { messages, place, source, chat, subChat };
}

interface SenderDeps {
  messages: SpaceMessages;
  turn: TurnControl;
  actions: SpaceActions;
  conversationId: string;
}

/** Returns a function that sends a message, and shows it while its files are uploaded. */
function createSender({ messages, turn, actions, conversationId }: SenderDeps) {
  return async (message: WrittenMessage): Promise<void> => {
    const { paths, ...draft } = message;
    // The message is delivered although the user may go elsewhere meanwhile.
    const ends = [messages.open()];
    if (paths.length > 0) {
      const createdAt = Date.now();
      const preparing = { ...draft, conversationId, status: 'sending' as const, createdAt };
      ends.push(messages.showPreparing(preparing));
    }
    await explain(actions.send(message), turn).finally(() => ends.forEach((end) => end()));
  };
}

/** Tells the user why something has failed. The message box then keeps the text and says no more. */
async function explain<Result>(work: Promise<Result>, turn: TurnControl): Promise<Result> {
  try {
    return await work;
  } catch (error) {
    if (isConnectionLost(error)) throw error;
    if (errorCode(error) === 'COMPOSER_NOT_READY') {
      toast.info(t(turn.read().isGenerating ? 'spaceChat.notReady' : 'spaceChat.disconnected'));
    } else showErrorToast(error, failures);
    throw new DOMException('The action was refused', 'AbortError');
  }
}
