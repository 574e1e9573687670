import { useAtom } from 'jotai';
import * as z from 'zod/mini';
import { storedAtom } from '#renderer/platform/storage/page-storage.ts';

const maxRemembered = 200;

const closedNoticesAtom = storedAtom('closed-notices', z.array(z.string()), []);

/** Returns the notices that the user has not closed, and a function that closes one for good. */
export function useOpenNotices<Notice extends { id: string }>(
  notices: readonly Notice[] = [],
): [open: Notice[], close: (id: string) => void] {
  const [closed, setClosed] = useAtom(closedNoticesAtom);
  const close = (id: string): void =>
    setClosed([...closed.filter((other) => other !== id), id].slice(-maxRemembered));
  return [notices.filter(({ id }) => !closed.includes(id)), close];
}
