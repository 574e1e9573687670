import { useQueryClient } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';

const configQueries = [
  'getTambloConfig',
  'getTambloGlobalConfig',
  'getCorpTambloConfig',
  'getFeishuConfig',
  'getLarkConfig',
  'getWecomBotConfig',
  'getMSTeamsConfig',
  'getSlackConfig',
  'getDorpaConfig',
] as const;

/** Returns a function that reads the settings and the states of the chat apps again. */
export function useRefreshChannels(): () => Promise<void> {
  const { channels } = useRpc();
  const queryClient = useQueryClient();
  return async () => {
    for (const name of configQueries) {
      // A dialog takes over the settings when it opens, so it must not find old ones.
      queryClient.removeQueries({ ...channels[name].queryFilter(), type: 'inactive' });
    }
    await Promise.all(
      [...configQueries, 'getAllStatuses' as const].map((name) =>
        queryClient.invalidateQueries(channels[name].queryFilter()),
      ),
    );
  };
}
