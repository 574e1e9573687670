import { useAtom, useStore } from 'jotai';
import { useRef, useState } from 'react';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { readFiles, type SaveUpload } from './attach-files.ts';
import { emptyDraft, isEmptyDraft, useDraftAtom, type Attachment, type Draft } from './draft.ts';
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
  const [isSending, setIsSending] = useState(false);
  const attaching = useRef(Promise.resolve());
  const [attachingCount, setAttachingCount] = useState(0);

  const edit = (change: Partial<Draft>): void =>
    setDraft((now) => ({ ...now, ...change, userMessageId: undefined }));
  const add = (added: readonly Attachment[]): void =>
    edit({ attachments: [...store.get(draftAtom).attachments, ...added] });

  const attach = (files: readonly File[]): void => {
    setAttachingCount((count) => count + files.length);
    const read = readFiles(files, onUpload)
      .then(add, showErrorToast)
      .finally(() => setAttachingCount((count) => count - files.length));
    attaching.current = Promise.all([attaching.current, read]).then(() => {});
  };

  /** The message leaves the composer only when it is safe. What was changed meanwhile stays. */
  const send = async (): Promise<void> => {
    if (isSending) return;
    setIsSending(true);
    // Whoever drops a file and sends at once means it to be there.
    await attaching.current;
    const message = store.get(draftAtom);
    const { userMessageId = crypto.randomUUID(), text, mode = defaultMode } = message;
    const settle = (next: Partial<Draft>): void =>
      setDraft((now) => (now.userMessageId === userMessageId ? { ...now, ...next } : now));
    try {
      if (isEmptyDraft(message)) return;
      setDraft((now) => ({ ...now, userMessageId }));
      const userMessageParts = buildMessageParts(message);
      await onSend({ userMessageId, prompt: text.trim(), userMessageParts, mode });
      settle({ ...emptyDraft, userMessageId: undefined });
    } catch (error) {
      settle({ userMessageId: undefined });
      showErrorToast(error);
    } finally {
      setIsSending(false);
    }
  };
  return { draft, mode: draft.mode ?? defaultMode, edit, add, attach, attachingCount, send };
}
