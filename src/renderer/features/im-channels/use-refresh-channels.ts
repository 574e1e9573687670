import { useQueryClient } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';

const configQueries = [
  'getTambloConfig',
  'getTambloGlobalConfig',
  'getCorpTambloConfig',
  'getFeishuConfig',
  'getLarkConfig',
  'getWeixinConfig',
  'getWecomBotConfig',
  'getMSTeamsConfig',
  'getSlackConfig',
  'getWhatsAppConfig',
  'getDorpaConfig',
] as const;

type ConfigQuery = (typeof configQueries)[number];

/** Returns a function that reads the named settings again, or those of all channels, and then the states. */
export function useRefreshChannels() {
  const { channels } = useRpc();
  const queryClient = useQueryClient();
  return async (changed?: ConfigQuery | 'none'): Promise<void> => {
    const names = changed === undefined ? configQueries : changed === 'none' ? [] : [changed];
    await Promise.all(
      names.map((name) => queryClient.invalidateQueries(channels[name].queryFilter())),
    );
    await queryClient.invalidateQueries(channels.getAllStatuses.queryFilter());
  };
}
