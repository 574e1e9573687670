import { atom, useStore } from 'jotai';
import { toast } from '../design/toast.tsx';
import { usePageSession } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '../workbench/commands.ts';
import { mainNavigation } from '../workbench/main-navigation.ts';

/** The task that this window has shown last. */
export const latestTaskAtom = atom<string>();

/** True while the main process holds a view for this window, which the next task takes. */
export const hasLaunchAtom = atom(false);

/** Returns a function that shows an application as it wants to be opened: on a page of its own, or beside a task. */
export function useOpenApp(): (app: { appId: string; name: string }) => Promise<void> {
  const { rpc } = usePageSession();
  const store = useStore();
  return async ({ appId, name }) => {
    const mode = await rpc.apps.open.mutate({ appId });
    if (mode === 'gui') {
      mainNavigation.navigate({ type: 'nkapp', appId });
      return;
    }
    const chatId = store.get(latestTaskAtom);
    const chat = chatId === undefined ? null : await rpc.chats.get.query({ id: chatId });
    store.set(hasLaunchAtom, true);
    if (chat && !chat.deletedAt) {
      mainNavigation.navigate({ type: 'chat', chatId: chat.id });
      return;
    }
    await commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW);
    toast.info(t('apps.open.newTask', { name }));
  };
}
