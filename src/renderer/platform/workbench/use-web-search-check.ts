import { useQueryClient } from '@tanstack/react-query';
import { confirm } from '../design/confirm.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from './commands.ts';

/**
 * Returns a function that resolves to false if the agent cannot search the web. The user is told so first, and can set it
 * up.
 */
export function useWebSearchCheck(): () => Promise<boolean> {
  const { agentTools } = useRpc();
  const queryClient = useQueryClient();
  return async () => {
    const services = await queryClient
      .fetchQuery(agentTools.getServices.queryOptions())
      .catch(() => undefined);
    // If nobody can tell, the agent finds out by itself.
    if (!services || services.search) return true;
    const isWanted = await confirm({
      title: t('home.webSearch.title'),
      text: t('home.webSearch.text'),
      action: t('home.webSearch.setUp'),
    });
    if (isWanted) await commandRegistry.execute(RENDERER_COMMANDS.SETTINGS_OPEN, 'web-search');
    return false;
  };
}
