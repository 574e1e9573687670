import { useQueryClient } from '@tanstack/react-query';
import { confirm } from '../design/confirm.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from './commands.ts';

/**
 * Returns a function that resolves to whether the agent can search the web. If it cannot, the user is told so first,
 * and can set it up.
 */
export function useWebSearchCheck(): () => Promise<boolean> {
  const { agentTools } = useRpc();
  const queryClient = useQueryClient();
  return async () => {
    const { search } = await queryClient.fetchQuery(agentTools.getServices.queryOptions());
    if (search) return true;
    const isWanted = await confirm({
      title: t('home.webSearch.title'),
      text: t('home.webSearch.text'),
      action: t('home.webSearch.setUp'),
    });
    if (isWanted) await commandRegistry.execute(RENDERER_COMMANDS.SETTINGS_OPEN, 'web-search');
    return false;
  };
}
