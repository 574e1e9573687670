import { atom, useAtom, useStore } from 'jotai';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { readFiles, type SaveUpload } from './attach-files.ts';
import {
  isEmptyDraft,
  sendOff,
  takeBack,
  useDraftAtom,
  type Attachment,
  type Draft,
  type Outgoing,
} from './draft.ts';
import { buildMessageParts, type OutgoingMessage } from './message-parts.ts';

interface Options {
  conversation: string;
  defaultMode: NonNullable<Draft['mode']>;
  onSend: (message: OutgoingMessage) => Promise<void>;
  onUpload: SaveUpload;
}

/** Drafts whose messages are being sent, one after the other, by a composer that may be gone by now. */
const deliveringAtom = atom(() => new Set<object>());

/** The draft of a conversation, with all that happens to it until it is sent. */
export function useComposerDraft({ conversation, defaultMode, onSend, onUpload }: Options) {
  const draftAtom = useDraftAtom(conversation);
  const [draft, setDraft] = useAtom(draftAtom);
  const store = useStore();
  /** Settles when all files are there that were added. */
  const attached = useRef(Promise.resolve());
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
    attached.current = Promise.all([attached.current, read]).then(() => {});
  };

  const deliver = async (): Promise<void> => {
    const delivering = store.get(deliveringAtom);
    if (delivering.has(draftAtom)) return;
    delivering.add(draftAtom);
    try {
      for (let next; (next = store.get(draftAtom).outgoing[0]);) {
        const { userMessageId } = next;
        await onSend(toMessage(next));
        setDraft((now) => ({
          ...now,
          outgoing: now.outgoing.filter((message) => message.userMessageId !== userMessageId),
        }));
      }
    } catch (error) {
      setDraft((now) => ({ ...takeBack(now), userMessageId: undefined }));
      showErrorToast(error);
    } finally {
      delivering.delete(draftAtom);
    }
  };
  // Sent while the task was being made.
  const deliverEarlier = useEffectEvent(deliver);
  useEffect(() => void deliverEarlier(), [draftAtom]);

  /** What is written from now on is the next message. This one comes back if it does not arrive. */
  const send = async (): Promise<void> => {
    // Whoever drops a file and sends at once means it to be there.
    if (attachingCount > 0) await attached.current;
    if (isEmptyDraft(store.get(draftAtom))) return;
    setDraft((now) => sendOff(now, now.mode ?? defaultMode));
    await deliver();
  };
  return { draft, mode: draft.mode ?? defaultMode, edit, add, attach, attachingCount, send };
}

function toMessage({ userMessageId, mode, ...written }: Outgoing): OutgoingMessage {
  return {
    userMessageId,
    prompt: written.text.trim(),
    userMessageParts: buildMessageParts(written),
    mode,
  };
}
