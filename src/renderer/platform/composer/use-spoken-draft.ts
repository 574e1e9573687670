import type { RefObject } from 'react';
import { confirmOmission } from '../voice/session/dictation-controls.tsx';
import { withSpaces } from '../voice/session/insert-spoken.ts';
import { useDictation } from '../voice/session/use-dictation.ts';
import { isEmptyDraft, subChatOf, useDraftAccess } from './draft.ts';
import type { useComposerDraft } from './use-composer-draft.ts';

/** Lets the user dictate into a draft, and sends it once the spoken part is in it. */
export function useSpokenDraft(
  conversation: string,
  box: RefObject<HTMLTextAreaElement | null>,
  composed: Pick<ReturnType<typeof useComposerDraft>, 'draft' | 'send'>,
) {
  const { draft } = composed;
  const { change } = useDraftAccess(conversation);
  const dictation = useDictation({
    owner: conversation,
    source: 'composer',
    subChatId: subChatOf(conversation),
    text: draft.text,
    box,
    append: (spoken) =>
      change((before) => ({
        ...before,
        text: before.text + withSpaces(spoken, before.text),
        userMessageId: undefined,
      })),
    onSend: () => void send(),
  });
  const send = async (): Promise<void> => {
    // The message is not complete before the spoken part is in it.
    if (dictation.isActive) return dictation.finish();
    // Without a message, the speech that a failure has left is still wanted.
    if (!isEmptyDraft(draft)) {
      if (dictation.retry && !(await confirmOmission())) return;
      dictation.noteSent();
    }
    await composed.send();
  };
  return { dictation, send };
}
