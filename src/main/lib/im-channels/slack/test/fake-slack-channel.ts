import type { ChannelConfig } from '../../framework/plugins/channel-plugin.ts';
import type { ChannelFake } from '../../test/channel-behaviours.ts';
import { createSlackPlugin } from '../plugin.ts';
import { unescapeSlackText } from '../messages/mrkdwn.ts';
import type { SlackRuntimeOptions } from '../slack-runtime.ts';
// The plugin loads it when it starts, which would count as a test's time.
import '../slack-runtime.ts';
import { slackOriginVariable } from '../slack-api.ts';
import { SlackStandIn } from './slack-stand-in.ts';

/** Opens a workspace on this machine and a plugin that is set up for it. */
export async function openFakeSlackChannel(
  options: SlackRuntimeOptions = {},
): Promise<ChannelFake & { slack: SlackStandIn }> {
  const slack = await SlackStandIn.start();
  process.env[slackOriginVariable] = slack.origin;
  const { teamId, botUserId, botId, botToken, appToken } = slack;
  const tokens = { bot: botToken, app: appToken };
  const config: ChannelConfig = { enabled: true, teamId, botUserId, botId, teamName: 'Office' };
  return {
    slack,
    config,
    plugin: createSlackPlugin({
      loadToken: async (name) => tokens[name],
      pingTimeoutMs: 600,
      ...options,
    }),
    async say(text) {
      await slack.say('ann', text);
    },
    repeat: () => slack.events.repeat(),
    shown: () =>
      slack
        .shown()
        .filter(({ files }) => files.length === 0)
        .map(({ text }) => text),
    readQuestion() {
      const { text, blocks } = slack.shown().at(-1)!;
      return blocks.some(({ type }) => type === 'rich_text') ? text : unescapeSlackText(text);
    },
    files: () => slack.shown().flatMap(({ files }) => files),
    connections: () => slack.connections,
    cut: () => slack.cut(),
    limitRate: () => slack.limitRate('chat.postMessage', 1),
    refuse: () => slack.refuse('chat.postMessage', 'channel_not_found'),
    close: () => slack.close(),
  };
}
