import remarkParse from 'remark-parse';
import { unified } from 'unified';
import { describeChannelBehaviours } from '../../test/channel-behaviours.ts';
import { createWecomBotPlugin } from '../bot/plugin.ts';
import type { WecomMcp } from '../mcp/wecom-mcp.ts';
import { WecomBotStandIn } from './bot-stand-in.ts';

/** Behaves as in an organisation that gives the bot no tools. */
const withoutTools: WecomMcp = {
  start: () => async () => {},
  refresh: async () => {},
  callTool: () => Promise.reject(new Error('not connected')),
};

/** Returns what people read. They do not see the address of a link. */
function readMarkdown(node: { value?: string; children?: object[] }): string {
  return node.value ?? (node.children ?? []).map(readMarkdown).join('');
}

describeChannelBehaviours('A WeCom bot', async () => {
  const wecom = await WecomBotStandIn.start();
  return {
    plugin: createWecomBotPlugin({ loadMcp: async () => withoutTools }),
    config: wecom.config,
    say: (text) => void wecom.say(text),
    repeat: () => wecom.repeat(),
    shown: () => wecom.shown,
    readQuestion: () =>
      readMarkdown(
        unified()
          .use(remarkParse)
          .parse(wecom.shown.at(-1) ?? ''),
      ),
    files: () => wecom.files,
    connections: () => wecom.connections,
    cut: () => wecom.cut(),
    limitRate: () => void wecom.refusals.push(846_607),
    refuse: () => void (wecom.refusesAll = true),
    close: () => wecom.close(),
  };
});
