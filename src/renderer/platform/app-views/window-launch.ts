import { atom, useStore } from 'jotai';
import type { WebAppRegistration } from '#shared/apps/open-platform.ts';
import { openExternal } from '../design/open-external.ts';
import { usePageSession } from '../identity/page-context.ts';
import { mainNavigation } from '../workbench/main-navigation.ts';

/** The user's own task that this window has shown last. */
export const latestTaskAtom = atom<string>();

/** True while the main process holds a view for this window, which the next task takes. */
export const hasLaunchAtom = atom(false);

/** The address of a web application, which the next task shows beside its conversation. */
export const launchedSiteAtom = atom<string>();

/** The task that has just begun with a workbench, whose page then opens beside the conversation. */
export const workbenchTaskAtom = atom<string>();

/** Returns a function that shows an application beside the user's task. Without one, it gets a page of its own. */
export function useOpenApp(): (app: { appId: string }) => Promise<void> {
  const { rpc } = usePageSession();
  const store = useStore();
  const findTask = useFindTask();
  return async ({ appId }) => {
    const mode = await rpc.apps.open.mutate({ appId });
    const chatId = mode === 'gui' ? undefined : await findTask();
    if (chatId !== undefined) store.set(hasLaunchAtom, true);
    mainNavigation.navigate(
      chatId === undefined ? { type: 'nkapp', appId } : { type: 'chat', chatId },
    );
  };
}

/**
 * Returns a function that shows a web application beside the user's task, where the agent can use it too. Without a task,
 * it opens in the user's browser.
 */
export function useOpenWebApp(): (app: WebAppRegistration) => Promise<void> {
  const { rpc } = usePageSession();
  const store = useStore();
  const findTask = useFindTask();
  return async ({ appId, revision, url }) => {
    const chatId = await findTask();
    if (chatId === undefined) return openExternal(url);
    await rpc.openPlatformApps.launchWeb.mutate({ appId, revision });
    store.set(launchedSiteAtom, url);
    mainNavigation.navigate({ type: 'chat', chatId });
  };
}

/** Returns a function that finds the task that this window has shown last. */
function useFindTask(): () => Promise<string | undefined> {
  const { rpc } = usePageSession();
  const store = useStore();
  return async () => {
    const chatId = store.get(latestTaskAtom);
    if (chatId === undefined) return undefined;
    // After a switch to another account it cannot be read any more.
    const chat = await rpc.chats.get.query({ id: chatId }).catch(() => null);
    return chat && !chat.deletedAt ? chat.id : undefined;
  };
}
