import { useAtom, useStore } from 'jotai';
import { useRef, useState } from 'react';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { readFiles, type SaveUpload } from './attach-files.ts';
import {
  emptyDraft,
  isEmptyDraft,
  takeBack,
  useDraftAtom,
  type Attachment,
  type Draft,
} from './draft.ts';
import { buildMessageParts, type OutgoingMessage } from './message-parts.ts';

interface Options {
  conversation: string;
  defaultMode: NonNullable<Draft['mode']>;
  onSend: (message: OutgoingMessage) => Promise<void>;
  onUpload: SaveUpload;
}

/** The draft of a conversation, with all that happens to it until it is sent. */
export function useComposerDraft({ conversation, defaultMode, onSend, onUpload }: Options) {
  const draftAtom = useDraftAtom(conversation);
  const [draft, setDraft] = useAtom(draftAtom);
  const store = useStore();
  /** Settles when the next message can leave. */
  const ready = useRef(Promise.resolve());
  const [attachingCount, setAttachingCount] = useState(0);

  const edit = (change: Partial<Draft>): void =>
    setDraft((now) => ({ ...now, ...change, userMessageId: undefined }));
  const add = (added: readonly Attachment[]): void =>
    edit({ attachments: [...store.get(draftAtom).attachments, ...added] });

  const finishFirst = (work: Promise<void>): void => {
    ready.current = Promise.all([ready.current, work]).then(() => {});
  };

  const attach = (files: readonly File[]): void => {
    setAttachingCount((count) => count + files.length);
    const read = readFiles(files, onUpload)
      .then(add, showErrorToast)
      .finally(() => setAttachingCount((count) => count - files.length));
    finishFirst(read);
  };

  const deliver = async (message: OutgoingMessage): Promise<void> => {
    try {
      await onSend(message);
      setDraft((now) => ({ ...now, outgoing: undefined }));
    } catch (error) {
      setDraft((now) => ({ ...takeBack(now), userMessageId: undefined }));
      showErrorToast(error);
    }
  };

  /** What is written from now on is the next message. This one comes back if it does not arrive. */
  const send = async (): Promise<void> => {
    // Whoever drops a file and sends at once means it to be there.
    await ready.current;
    const { outgoing: before, mode = defaultMode, ...message } = store.get(draftAtom);
    if (before || isEmptyDraft(message)) return;
    const { userMessageId = crypto.randomUUID(), text } = message;
    const outgoing = { ...message, userMessageId };
    setDraft((now) => ({ ...emptyDraft, mode: now.mode, outgoing }));
    const userMessageParts = buildMessageParts(message);
    finishFirst(deliver({ userMessageId, prompt: text.trim(), userMessageParts, mode }));
  };
  return { draft, mode: draft.mode ?? defaultMode, edit, add, attach, attachingCount, send };
}
