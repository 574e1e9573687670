import { atom, useAtom } from 'jotai';
import { useEffect, useEffectEvent } from 'react';
import { draftOfMessage, toMessage } from '#renderer/platform/composer/message-parts.ts';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useStartTask } from './use-start-task.ts';

/** Holds a message that starts a task as soon as the home screen is shown. Mentions are written as tokens. */
export const firstMessageAtom = atom<string | undefined>(undefined);

/**
 * Starts a task with the waiting message, in a workspace of its own. If that fails, `suggest` puts the message into the
 * composer.
 */
export function useFirstMessage(suggest: (text: string) => void): void {
  const [waiting, setWaiting] = useAtom(firstMessageAtom);
  const start = useStartTask({}, undefined, { isDraft: false });
  const send = useEffectEvent(async (text: string) => {
    const draft = draftOfMessage([{ type: 'text', text }]);
    try {
      await start(toMessage({ ...draft, userMessageId: crypto.randomUUID(), mode: 'agent' }));
    } catch (error) {
      suggest(text);
      showErrorToast(error);
    }
  });
  useEffect(() => {
    if (waiting === undefined) return;
    setWaiting(undefined);
    void send(waiting);
  }, [waiting, setWaiting]);
}
