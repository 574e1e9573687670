import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { buildCardContent, buildStreamingCard } from './card-content.ts';
import { FeishuCardController } from './card-controller.ts';
import { type CardWriteResult, withConnectionRetry } from './connection-retry.ts';
import { optimizeMarkdownStyle } from './markdown-style.ts';
import { splitReasoningText, stripReasoningTags } from './reasoning.ts';

const table = '| a | b |\n|---|---|\n| 1 | 2 |';

it.each([
  ['adjacent headings', '# One\n## Two\ntext', '#### One\n<br>\n##### Two\ntext'],
  ['three headings in a row', '## A\n\n## B\n\n## C', '##### A\n<br>\n##### B\n\n##### C'],
  ['small headings alone', '#### One\ntext', '#### One\ntext'],
  ['a table under a line', `Sums:\n${table}`, `Sums:\n<br>\n${table}\n<br>\n`],
  ['a table under a bold line', `**Sums**\n\n${table}`, `**Sums**\n<br>\n\n${table}\n<br>\n`],
  ['a table before a line', `${table}\n\nThat is it.`, `${table}\n<br>\n\nThat is it.`],
  ['code', 'Run:\n```sh\n# $& | x |\nls\n```', 'Run:\n\n<br>\n```sh\n# $& | x |\nls\n```\n<br>\n'],
  ['code with a fence in it', '````\n```\na\n````', '\n<br>\n````\n```\na\n````\n<br>\n'],
  ['a placeholder of somebody else', 'see ___CB_7___', 'see ___CB_7___'],
  ['empty lines', 'a\n\n\n\nb', 'a\n\nb'],
])('adjusts %s to a card', (_name, markdown, expected) => {
  expect(optimizeMarkdownStyle(markdown)).toBe(expected);
});

it.each([
  ['  ', {}],
  [undefined, {}],
  ['Reasoning:\nfirst this', { reasoningText: 'first this' }],
  ['just text', { answerText: 'just text' }],
  ['<think>hm</think>Yes', { reasoningText: 'hm', answerText: 'Yes' }],
  ['Yes\n< THINKING >not yet', { reasoningText: 'not yet', answerText: 'Yes' }],
  ['<think>a</think><think>b</think>Yes', { reasoningText: 'a\n\nb', answerText: 'Yes' }],
  ['<thought>only this</thought>', { reasoningText: 'only this' }],
])('separates the reasoning of %j', (text, expected) => {
  expect(splitReasoningText(text)).toEqual(expected);
});

it.each([
  'Add `<think>` to the stop words, then restart.',
  'Add <think> to the stop words, then restart.',
  'End with `</think>`:\n```xml\n<think>\n</think>\n```\nThen restart.',
  'So far:\n```xml\n<think>\n',
])('keeps the tags that an answer is about: %j', (answerText) => {
  expect(splitReasoningText(answerText)).toEqual({ answerText });
});

it('strips closing tags without an opening one', () => {
  expect(stripReasoningTags('a</think>b</ antthinking >')).toBe('ab');
});

it('builds cards that the platform accepts', () => {
  expect(buildStreamingCard('').elements).toEqual([]);
  expect(buildStreamingCard('![plan](https://x.test/a.png) ![](img_1)').elements).toEqual([
    { tag: 'markdown', content: '[plan](https://x.test/a.png) ![](img_1)' },
  ]);
  expect(() => buildCardContent('sleeping')).toThrow('Unknown card state: sleeping');
});

it('ends a card that was never created without a request', async () => {
  const deps = { api: { log: silentLogger } } as ConstructorParameters<
    typeof FeishuCardController
  >[0];
  const card = new FeishuCardController(deps);
  await card.handleAbort();
  expect(card).toMatchObject({ phase: 'aborted', isCompleted: true });
  const payload = JSON.stringify(card.buildCompleteCardKitPayload('<think>hm</think>'));
  expect(payload).toContain('<think>hm</think>');
});

const network: CardWriteResult = { ok: false, reason: 'network', cause: new Error('reset') };
const refused: CardWriteResult = { ok: false, reason: 'refused' };
it.each([
  ['success after two failures', [network, network, { ok: true }], 2],
  ['a refusal', [refused], 0],
  ['lasting failure', [network, network, network, network], 3],
] satisfies [string, CardWriteResult[], number][])(
  'repeats a write until it succeeds or cannot: %s',
  async (_name, results, waits) => {
    const waited: number[] = [];
    const wait = async (milliseconds: number) => void waited.push(milliseconds);
    const attempt = async (number: number) => results[number - 1]!;
    const result = await withConnectionRetry('write', silentLogger, attempt, { wait });
    expect(result).toBe(results.at(-1));
    expect(waited).toHaveLength(waits);
  },
);
