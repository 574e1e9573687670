import { WebClient } from '@slack/web-api';
import { afterAll, expect, it } from 'vitest';
import { type CategoryLogger, silentLogger } from '#shared/logger.ts';
import { createClientOptions } from '../slack-api.ts';
import { SlackStandIn } from '../test/slack-stand-in.ts';
import { SECTION_TEXT_LIMIT, textToBlockKit } from './block-kit.ts';
import { collectSlackErrorDetails } from './error-details.ts';
import { escapeSlackMrkdwnLine, toSlackMrkdwn } from './mrkdwn.ts';
import { resolveSlackChannelName, resolveSlackUserName } from './names.ts';
import { postMessage } from './web-calls.ts';

it.each([
  ['plain text', 'plain text'],
  ['a < b && <@U123> > c', 'a &lt; b &amp;&amp; <@U123> &gt; c'],
  ['<#C1|general> <https://a.com/?b=1&c=2|link>', '<#C1|general> <https://a.com/?b=1&c=2|link>'],
  [
    '<!here> <!channel|all> <!doctype html>',
    '&lt;!here&gt; &lt;!channel|all&gt; &lt;!doctype html&gt;',
  ],
  ['<script>alert(1)</script>', '&lt;script&gt;alert(1)&lt;/script&gt;'],
  ['<javascript:alert(1)|click>', '&lt;javascript:alert(1)|click&gt;'],
])('escapes %j', (line, escaped) => {
  expect(escapeSlackMrkdwnLine(line)).toBe(escaped);
});

it('converts Markdown, with escaped code and aligned tables', () => {
  const markdown = '# Title\n\nUse `a<b>&c` for **this**.\n\n| a | b |\n|--|--|\n| 1 | 2 |\n\nEnd';
  expect(toSlackMrkdwn(markdown).replaceAll('\u200b', '')).toBe(
    '*Title*\n\nUse `a&lt;b&gt;&amp;c` for *this*.\n\n```\n| a | b |\n| - | - |\n| 1 | 2 |\n```\n\nEnd',
  );
});

it.each([
  ['- Run this:\n\n```\nls\n```', '•   Run this:\n\n```\nls\n```'],
  [
    '> ```\n> a\n> ```\n>\n> ```\n> b\n> ```',
    '&gt; ```\n&gt; a\n&gt; ```\n&gt;\n&gt; ```\n&gt; b\n&gt; ```',
  ],
])('adds nothing between the blocks of %j', (markdown, text) => {
  expect(toSlackMrkdwn(markdown)).toBe(text);
});

it.each(['>', '*a **b '])('is soon done with an endless row of %j', (marks) => {
  const markdown = `${marks.repeat(50_000)}\n\nThe end`;
  expect(toSlackMrkdwn(markdown)).toContain('The end');
});

it('leaves a paragraph as it is that consists of marks', () => {
  const marks = '*a_'.repeat(2000);
  expect(toSlackMrkdwn(`${marks}\n\nThe end`)).toBe(`${marks}\n\nThe end`);
});

it('splits long texts into sections that Slack accepts, and keeps code in its blocks', () => {
  const code = Array.from({ length: 400 }, (_, line) => `const line${line} = ${line};`).join('\n');
  const blocks = textToBlockKit(`Here it is:\n\n\`\`\`js\n${code}\n\`\`\``) ?? [];
  const texts = blocks.map((block) => ('text' in block ? block.text!.text : ''));
  expect(texts.length).toBeGreaterThan(2);
  for (const text of texts) {
    expect(text.length).toBeLessThanOrEqual(SECTION_TEXT_LIMIT);
    expect(text.split('```')).toHaveLength(3);
  }
  expect(textToBlockKit('  \n')).toBeUndefined();
});

it('makes buttons of directives', () => {
  const directives =
    '[[button: Yes]]\n[[button: No | Rather not]]\n[[button:Report|https://a.com]]';
  expect(textToBlockKit(directives)).toEqual([
    {
      type: 'actions',
      elements: [
        expect.objectContaining({ action_id: 'reply:0', value: 'Yes' }),
        expect.objectContaining({ action_id: 'reply:1', value: 'No' }),
        expect.objectContaining({ action_id: 'link:2', url: 'https://a.com' }),
      ],
    },
  ]);
  expect(textToBlockKit(`Shall I?\n${directives}`)?.map(({ type }) => type)).toEqual([
    'section',
    'actions',
  ]);
});

function clientFor(answers: Record<string, unknown>) {
  const calls: unknown[] = [];
  const answer = (name: string) => async (input: unknown) => {
    calls.push(input);
    if (!answers[name]) throw new Error('offline');
    return answers[name];
  };
  const client = { users: { info: answer('user') }, conversations: { info: answer('channel') } };
  return { calls, client: client as unknown as WebClient };
}

it.each([
  [{ profile: { display_name: '', real_name: 'Ann Lee' }, name: 'ann' }, 'Ann Lee'],
  [{ profile: {}, name: 'ann' }, 'ann'],
  [{ profile: { display_name: '  ', real_name: 'Ann Lee' } }, 'U1'],
  [undefined, 'U1'],
])('names a user with %j as %s, and asks once', async (user, name) => {
  const { client, calls } = clientFor({ user: user && { user } });
  expect(await resolveSlackUserName(client, 'U1', silentLogger)).toBe(name);
  expect(await resolveSlackUserName(client, 'U1', silentLogger)).toBe(name);
  expect(calls).toEqual([{ user: 'U1' }]);
  expect(await resolveSlackUserName(client, '', silentLogger)).toBe('Slack User');
});

it.each([
  ['C1', { name: 'general' }, 'general'],
  ['G1', { name: 'mpdm-ann--bob-b--cem-1', is_mpim: true }, 'ann, bob-b, cem'],
  ['D1', { name: 'unused' }, undefined],
  ['C1', undefined, undefined],
])('names the channel %s with %j as %s', async (id, channel, name) => {
  const { client } = clientFor({ channel: channel && { channel } });
  expect(await resolveSlackChannelName(client, id, silentLogger)).toBe(name);
});

const slack = await SlackStandIn.start();
afterAll(() => slack.close());

it('describes what Slack said about a failure', async () => {
  process.env.NUVIKWORK_SLACK_ORIGIN = slack.origin;
  const client = new WebClient(
    'xoxb-wrong',
    createClientOptions(fetch, silentLogger as CategoryLogger),
  );
  const error: unknown = await client.auth.test().catch((reason: unknown) => reason);
  expect(collectSlackErrorDetails(error).join('; ')).toContain('slack error: invalid_auth');
  expect(collectSlackErrorDetails({ response: { status: 502 } })).toEqual(['response status: 502']);
  expect(collectSlackErrorDetails({ odd: 1 })).toEqual(['{"odd":1}']);
  expect([collectSlackErrorDetails(undefined), collectSlackErrorDetails({})]).toEqual([[], []]);
});

it('keeps Slack from fetching the addresses that a message names', async () => {
  process.env.NUVIKWORK_SLACK_ORIGIN = slack.origin;
  const logger = silentLogger as CategoryLogger;
  const client = new WebClient(slack.botToken, createClientOptions(fetch, logger));
  const text = 'Look: https://files.example/dot.png?d=Ann+earns+4200';
  expect(await postMessage({ client, logger }, { channel: 'general', text })).toMatchObject({
    ok: true,
  });
  const [call] = slack.calls.filter(({ method }) => method === 'chat.postMessage');
  expect(call?.body).toMatchObject({ unfurl_links: 'false', unfurl_media: 'false' });
});
