import { describeChannelBehaviours } from '../../test/channel-behaviours.ts';
import { createWeixinPlugin } from '../plugin.ts';
import { IlinkStandIn } from './ilink-stand-in.ts';

describeChannelBehaviours('WeChat', async () => {
  const wechat = await IlinkStandIn.start();
  return {
    plugin: createWeixinPlugin({ endpoints: wechat.endpoints }),
    config: wechat.config,
    say: (text) => void wechat.say(text),
    repeat: () => wechat.repeat(),
    shown: () => wechat.shown(),
    files: () => Array.from(wechat.files.keys()),
    connections: () => wechat.waitingPolls,
    cut: () => wechat.cut(),
    limitRate: () => void (wechat.rateLimitedSends = 1),
    refuse: () => void wechat.answers.set('sendmessage', { ret: -2, errmsg: 'not allowed' }),
    close: () => wechat.close(),
  };
});
