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

interface MarkdownNode {
  type: string;
  value?: string;
  /** The number of a list's first item. */
  start?: number | null;
  children?: MarkdownNode[];
}

/** Returns what people read. They do not see the address of a link, and a list counts its items itself. */
function readMarkdown({ type, value, start, children = [] }: MarkdownNode): string {
  const texts = children.map(readMarkdown);
  if (typeof start === 'number') {
    return texts.map((text, index) => `${start + index}. ${text}`).join('\n');
  }
  return value ?? texts.join(type === 'root' ? '\n' : '');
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
