import { describeChannelBehaviours } from '../../test/channel-behaviours.ts';
import { feishuAddressesAt } from '../api/addresses.ts';
import { createFeishuPlugin } from '../plugin.ts';
import { FeishuStandIn } from './feishu-stand-in.ts';

describeChannelBehaviours('Feishu', async () => {
  const feishu = await FeishuStandIn.start();
  const isDelivery = (path: string) => /\/(messages|cards)/.test(path) && !path.includes('react');
  return {
    plugin: createFeishuPlugin('feishu', { getAddresses: () => feishuAddressesAt(feishu.origin) }),
    config: { enabled: true, appId: feishu.appId, appSecret: feishu.appSecret },
    say: (text) => void feishu.say(text),
    repeat: () => feishu.repeat(),
    shown: () => feishu.shown(),
    files: () => feishu.uploads,
    connections: () => feishu.connections,
    cut: () => feishu.cut(),
    limitRate() {
      feishu.intercept = ({ path }) => {
        if (!isDelivery(path)) return undefined;
        feishu.intercept = undefined;
        return { status: 429, headers: { 'x-ogw-ratelimit-reset': '0.05' }, body: {} };
      };
    },
    refuse() {
      feishu.intercept = ({ path }) =>
        isDelivery(path)
          ? { body: { code: 230002, msg: 'The bot is not in the chat' } }
          : undefined;
    },
    close: () => feishu.close(),
  };
});
