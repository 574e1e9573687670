import { atom, useAtom, useSetAtom, useStore } from 'jotai';
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { showErrorToast, toast } from '../design/toast.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import { isCancelled, isConnectionLost } from '../rpc/error-classifiers.ts';
import { readFiles, type SaveUpload } from './attach-files.ts';
import {
  isEmptyDraft,
  moveToOutgoing,
  restoreOutgoing,
  useDraftAtom,
  type Attachment,
  type Draft,
  type Mention,
} from './draft.ts';
import { type OutgoingMessage, toMessage } from './message-parts.ts';
import type { EarlyText } from '../desktop/start-screen.ts';

interface Options {
  conversation: string;
  defaultMode: NonNullable<Draft['mode']>;
  onSend: (message: OutgoingMessage) => Promise<void>;
  /** Absent if messages cannot have files. */
  onUpload?: SaveUpload;
}

/** Reads and uploads the files that the user adds. */
function useAttaching(add: (added: readonly Attachment[]) => void, onUpload?: SaveUpload) {
  /** Resolves when the added files have been read, to whether all of them were. */
  const attached = useRef(Promise.resolve(true));
  const [attachingCount, setAttachingCount] = useState(0);
  /** Returns whether all of the files could be attached. */
  const read = async (files: readonly File[], save: SaveUpload): Promise<boolean> => {
    setAttachingCount((count) => count + files.length);
    try {
      add(await readFiles(files, save));
      return true;
    } catch (error) {
      showErrorToast(error);
      return false;
    } finally {
      setAttachingCount((count) => count - files.length);
    }
  };
  const attach = (files: readonly File[]): void => {
    if (!onUpload) return toast(t('composer.noFiles'));
    const others = attachingCount > 0 ? [attached.current] : [];
    attached.current = Promise.all([...others, read(files, onUpload)]).then((results) =>
      results.every(Boolean),
    );
  };
  return { attach, attachingCount, whenAttached: () => attached.current };
}

/** The drafts whose messages are being delivered. Delivery continues after their composer unmounts. */
const deliveringAtom = atom(() => new Set<object>());
/** How each draft's latest composer sends. A later message can have another model or folder than the one before. */
const sendersAtom = atom(() => new WeakMap<object, Options['onSend']>());

/** Returns a function that delivers the messages that have left the draft, one after another. A failure restores them. */
function useDelivery(draftAtom: ReturnType<typeof useDraftAtom>, onSend: Options['onSend']) {
  const store = useStore();
  const setDraft = useSetAtom(draftAtom);
  useLayoutEffect(() => void store.get(sendersAtom).set(draftAtom, onSend));
  const deliver = async (): Promise<void> => {
    const delivering = store.get(deliveringAtom);
    if (delivering.has(draftAtom)) return;
    delivering.add(draftAtom);
    try {
      for (let next; (next = store.get(draftAtom).outgoing[0]);) {
        const { userMessageId } = next;
        const sendNext = store.get(sendersAtom).get(draftAtom) ?? onSend;
        await sendNext(toMessage(next));
        setDraft((now) => ({
          ...now,
          outgoing: now.outgoing.filter((message) => message.userMessageId !== userMessageId),
        }));
      }
    } catch (error) {
      setDraft((now) => {
        const restored = restoreOutgoing(now);
        // The message may have arrived before the main process exited, so it keeps its id.
        return isConnectionLost(error) ? restored : { ...restored, userMessageId: undefined };
      });
      // Whoever cancels knows why, or has been told.
      if (!isCancelled(error)) showErrorToast(error);
    } finally {
      delivering.delete(draftAtom);
    }
  };
  // Delivers the messages that were sent while the task was still being created.
  const deliverEarlier = useEffectEvent(deliver);
  useEffect(() => void deliverEarlier(), [draftAtom]);
  return deliver;
}

/** Returns a conversation's draft with the operations that edit and send it. */
export function useComposerDraft({ conversation, defaultMode, onSend, onUpload }: Options) {
  const draftAtom = useDraftAtom(conversation);
  const [draft, setDraft] = useAtom(draftAtom);
  const store = useStore();
  const { chats } = useRpc();
  const edit = (change: Partial<Draft>): void =>
    setDraft((now) => ({ ...now, ...change, userMessageId: undefined }));
  /** The mentions that the text has had, because undoing and pasting bring them back as plain text. */
  const mentioned = useRef(new Map<string, Mention>());
  const write = (text: string): void =>
    setDraft((now) => {
      for (const mention of now.mentions) mentioned.current.set(mention.label, mention);
      const mentions = [...mentioned.current.values()].filter(({ label }) => text.includes(label));
      return { ...now, text, mentions, userMessageId: undefined };
    });
  /** Notes a text that is about to be pasted. The user sends it, but has not said it. */
  const notePasted = (text: string): void => edit({ pasted: [...(draft.pasted ?? []), text] });
  /** Adds a mention, whose label must then be written into the text. */
  const mention = (added: Mention): void => void mentioned.current.set(added.label, added);
  const add = (added: readonly Attachment[]): void =>
    edit({ attachments: [...store.get(draftAtom).attachments, ...added] });
  const remove = (attachment: Attachment): void => {
    edit({ attachments: draft.attachments.filter((other) => other !== attachment) });
    const { uploadedTo: subChatId, path } = attachment;
    // An annotation in the same message can refer to the picture. What stays is deleted with the task.
    if (subChatId !== undefined && path !== undefined && !draft.annotations?.length) {
      chats.removeUpload.mutate({ subChatId, path }).catch(() => {});
    }
  };
  const { attach, attachingCount, whenAttached } = useAttaching(add, onUpload);
  const deliver = useDelivery(draftAtom, onSend);

  /** Empties the draft at once and delivers its content. A failed delivery restores it. */
  const send = async (): Promise<void> => {
    // A file that was dropped just before sending belongs to this message.
    if (attachingCount > 0 && !(await whenAttached())) return;
    if (isEmptyDraft(store.get(draftAtom))) return;
    setDraft((now) => moveToOutgoing(now, now.mode ?? defaultMode));
    await deliver();
  };
  /** Adds what was typed while the page was loading. An earlier draft is not sent with it, unseen. */
  const receive = ({ sent, text }: EarlyText): void => {
    const before = store.get(draftAtom);
    if (!isEmptyDraft(before)) {
      write([before.text, ...sent, text].filter(Boolean).join('\n\n'));
      return;
    }
    for (const message of sent) {
      write(message);
      void send();
    }
    write(text);
  };
  return {
    draft,
    mode: draft.mode ?? defaultMode,
    edit,
    write,
    mention,
    notePasted,
    add,
    remove,
    attach,
    attachingCount,
    send,
    receive,
  };
}
