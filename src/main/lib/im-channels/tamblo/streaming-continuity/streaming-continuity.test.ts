import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import type { AICard } from '../cards/ai-card.ts';
import { sendFinalViaAICard } from './final-card.ts';
import {
  alignStreamingStateToTurn,
  createStreamingState,
  forgetDisplayedLength,
  reconcileTextOffset,
  recordDisplayedLength,
} from './streaming-state.ts';
import { ensureTableBlankLines } from './table-blank-lines.ts';

/** Answers the platform's requests, and keeps them. */
function createPlatform(status = 200) {
  const requests: string[] = [];
  const request = async (url: string | URL | Request, options?: RequestInit): Promise<Response> => {
    const address = url instanceof Request ? url.url : url.toString();
    requests.push(`${options?.method} ${address} ${options?.body as string}`);
    return Response.json({ success: status === 200, result: true }, { status });
  };
  return { requests, request };
}

test.each([
  ['Text\n|a|b|\n|-|-|\n|1|2|', 'Text\n\n|a|b|\n|-|-|\n|1|2|'],
  ['|a|b|\n|:-:|--|', '|a|b|\n|:-:|--|'],
  ['Text\n\na|b\n-|-', 'Text\n\na|b\n-|-'],
  ['x|y\n|a|b|\n|-|-|', 'x|y\n|a|b|\n|-|-|'],
  ['Text\n|a|\n|-|', 'Text\n|a|\n|-|'],
])('%j becomes %j', (markdown, expected) => {
  expect(ensureTableBlankLines(markdown)).toBe(expected);
});

test('a new turn finishes the card that the previous one left open, and starts from the beginning', async () => {
  const { requests, request } = createPlatform();
  const card: AICard = { outTrackId: 'card-1', accessToken: 'token', request };
  const state = createStreamingState();
  await alignStreamingStateToTurn(state, 'one', silentLogger);
  Object.assign(state, { card, cardHasContent: true, lastPushedContent: 'Half', textOffset: 80 });
  await alignStreamingStateToTurn(state, 'one', silentLogger);
  expect([state.card, requests.length]).toEqual([card, 0]);
  await alignStreamingStateToTurn(state, 'two', silentLogger);
  expect(state).toEqual({ ...createStreamingState(), turnKey: 'two' });
  expect(requests).toEqual([expect.stringMatching(/card-1.*Half/)]);
});

test('a new card starts after the text that the earlier cards show', () => {
  const state = { ...createStreamingState(), turnKey: 'turn', textOffset: 80, lastFullTextLen: 90 };
  recordDisplayedLength('turn', 120);
  reconcileTextOffset({ ...state, cardHasContent: true }, silentLogger);
  reconcileTextOffset(state, silentLogger);
  expect([state.textOffset, state.lastFullTextLen]).toEqual([120, 120]);
  forgetDisplayedLength('turn');
  state.textOffset = 10;
  reconcileTextOffset(state, silentLogger);
  expect(state.textOffset).toBe(10);
});

test('a final card mentions the members of a group, and a refusal is reported', async () => {
  const target = { type: 'group', openConversationId: 'C', atUsers: { s1: 'Ann' } } as const;
  const options = { templateId: 't', accessToken: 'a', robotCode: 'r', log: silentLogger };
  const { requests, request } = createPlatform();
  const card = { ...options, text: 'Done', target };
  const { ok, messageId } = await sendFinalViaAICard({ ...card, request });
  expect([ok, messageId]).toEqual([true, expect.any(String)]);
  expect(requests.at(-1)).toMatch(/Done.*@Ann/);
  const refused = await sendFinalViaAICard({ ...card, request: createPlatform(500).request });
  expect(refused).toEqual({ ok: false });
});
