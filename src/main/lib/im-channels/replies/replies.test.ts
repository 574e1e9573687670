import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { callTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { arrangeLongTurn } from '#main/lib/chat-sessions/test/long-turn.ts';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { createDeliveringPresentTool } from '#main/lib/host-tools/present-files/channel-delivery.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import {
  createMessage,
  openReplyChat,
  RecordingPlatform,
  refusal,
  type ReplyChat,
} from './test/reply-chat.ts';

test('an answer grows while the agent writes, and arrives once', async () => {
  const { chat, platform, ask, replies } = await openReplyChat();
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  await ask('Hello');
  await begun();
  // The running tool is shown until the answer is complete.
  await vi.waitFor(() => {
    const shown = platform.updates.map(({ presentation }) => JSON.stringify(presentation));
    expect(shown.at(-1)).toMatch(/Wait\.\\n\\n🔧 Running a command/);
  });
  expect(platform.finals).toEqual([]);
  end();
  await vi.waitFor(() => expect(platform.texts).toEqual(['Wait.\n\nDone.']));
  const [answer] = platform.finals;
  expect(answer).toMatchObject({
    target: { channelId: 'slack', conversationId: 'C1', conversationType: 'group' },
    deliveryHints: { turnComplete: true },
    logicalMessageId: platform.updates[0]?.lane,
    sourceSubChatId: 'sub-chat',
  });
  await vi.waitFor(() => {
    expect(replies.replyDispatcher.getDiagnostics()).toMatchObject({ activeWatchCount: 0 });
  });
});

test('an answer is sent again under the same key, and then both sides are told', async () => {
  const { chat, platform, ask, notices, report } = await openReplyChat();
  chat.account.backend.models.arrange([{ text: 'One' }, { text: 'Two' }]);
  platform.failures.push(refusal());
  await (
    await ask('First')
  ).outcome;
  await vi.waitFor(() => expect(platform.texts).toEqual(['One', 'One']));
  const [first, second] = platform.finals;
  expect(second?.idempotencyKey).toBe(first?.idempotencyKey);
  expect(notices).toEqual([]);

  platform.failures.push(refusal(), refusal(), refusal());
  await (
    await ask('Second')
  ).outcome;
  await vi.waitFor(() => expect(notices).toEqual([expect.stringContaining('No network')]));
  expect(platform.texts).toEqual(['One', 'One', 'Two', 'Two', 'Two']);
  report('connected');
  await vi.waitFor(() => expect(platform.texts.at(-1)).toMatch(/not answered/));
});

test('an answer waits for a lost connection, and arrives once', async () => {
  const { chat, platform, ask, notices, report, state } = await openReplyChat();
  chat.account.backend.models.arrange([{ text: 'One' }]);
  report('connecting');
  platform.failures.push(refusal());
  await (
    await ask('First')
  ).outcome;
  await vi.waitFor(() => expect(platform.texts).toEqual(['One']));
  report('failed');
  report('connected');
  await vi.waitFor(() => expect(state.size).toBe(0));
  expect([platform.texts, notices]).toEqual([['One', 'One'], []]);
});

test('answers keep their order when the first one is late', async () => {
  const { chat, platform, ask } = await openReplyChat();
  chat.account.backend.models.arrange([{ text: 'One' }, { text: 'Two' }]);
  let release = (): void => {};
  platform.held = new Promise((resolve) => (release = resolve));
  await (
    await ask('First')
  ).outcome;
  await (
    await ask('Second')
  ).outcome;
  release();
  await vi.waitFor(() => expect(platform.texts).toEqual(['One', 'Two']));
});

test.each([
  ['stopped', undefined, ['Wait.', 'The task was stopped.']],
  ['failed', 'Took too long', ['Wait.', 'error']],
])('a turn that is %s says so below what it has written', async (_name, reason, texts) => {
  const { chat, platform, ask } = await openReplyChat();
  const { begun } = arrangeLongTurn(chat, []);
  const turn = await ask('Hello');
  await begun();
  await chat.asUser(() => turn.cancel(reason));
  await vi.waitFor(() => expect(platform.texts).toEqual(texts));
});

test('a message that waits while the application quits is answered after the next start', async () => {
  const { chat, platform, ask, replies, stop } = await openReplyChat();
  const { begun, end } = arrangeLongTurn(chat, ['Done.', 'At noon.']);
  const first = await ask('Hello');
  await begun();
  await ask('When is lunch?');
  stop();
  end();
  await first.outcome;
  const listWaiting = () => chat.asUser(() => chat.queue.getQueueState('sub-chat').items);
  expect(listWaiting()).toMatchObject([{ state: 'queued' }]);
  chat.asUser(() => {
    onTestFinished(replies.start());
    chat.queue.resumeUnattendedInputs({ fromChannels: true });
  });
  await vi.waitFor(() => expect(platform.texts).toEqual(['At noon.']));
});

test('a conversation learns after a restart that its answer was cut off', async () => {
  const before = await openReplyChat();
  const { begun } = arrangeLongTurn(before.chat, []);
  await before.ask('Hello');
  await begun();
  const chat = await before.chat.crash();
  const after = await openReplyChat(undefined, { chat, state: before.state });
  after.report('connected');
  await vi.waitFor(() => expect(after.platform.texts).toEqual([expect.stringMatching(/closed/)]));
  expect(after.platform.finals[0]?.target.conversationId).toBe('C1');
  after.report('connected');
  await vi.waitFor(() => expect(after.state.size).toBe(0));
  expect(after.platform.finals).toHaveLength(1);
});

test.each(['turn.started', 'user.message'])(
  'a conversation learns it too if the application ends at "%s", before anything is written',
  async (moment) => {
    const chat = await createTestChat();
    const state = new Map<string, unknown>();
    let restarted: Promise<Pick<ReplyChat, 'chat' | 'state'>> | undefined;
    const follow = () =>
      chat.turnEvents.subscribe((_subChatId, { type }) => {
        if (type !== moment || restarted) return;
        // What is stored later is lost.
        const kept = new Map(state);
        restarted = chat.crash().then((after) => ({ chat: after, state: kept }));
      });
    if (moment === 'user.message') follow();
    const before = await openReplyChat(undefined, { chat, state });
    if (moment === 'turn.started') follow();
    await before.ask('Hello');
    const after = await openReplyChat(undefined, await restarted);
    after.report('connected');
    const notices = [expect.stringMatching(/closed/)];
    await vi.waitFor(() => expect(after.platform.texts).toEqual(notices));
  },
);

test('a conversation that has gone on meanwhile learns it too', async () => {
  const before = await openReplyChat();
  const { begun } = arrangeLongTurn(before.chat, []);
  await before.ask('Hello');
  await begun();
  const chat = await before.chat.crash();
  const { platform, ask, report } = await openReplyChat(undefined, { chat, state: before.state });
  chat.account.backend.models.arrange([{ text: 'Later' }]);
  await ask('Are you there?');
  await vi.waitFor(() => expect(platform.texts).toEqual(['Later']));
  report('connected');
  const notice = expect.stringContaining('An earlier message');
  await vi.waitFor(() => expect(platform.texts).toEqual(['Later', notice]));
});

test('a conversation that could not be told is told after a reconnect, however early that came', async () => {
  const platform = new RecordingPlatform();
  platform.failures.push(refusal(), refusal(), refusal());
  let release = (): void => {};
  platform.held = new Promise((resolve) => (release = resolve));
  const reply = { subChatId: 'sub-chat', conversationId: 'C1', conversationType: 'group' };
  const state = new Map([['open-replies', { turn: { ...reply, startedAt: Date.now() } }]]);
  const { report } = await openReplyChat(platform, { chat: await createTestChat(), state });
  report('connected');
  report('connected');
  release();
  await vi.waitFor(() => expect(state.size).toBe(0));
  expect(platform.finals).toHaveLength(4);
});

test('a message is not sent again if the platform does not say what is missing', async () => {
  const { chat, platform, ask, state } = await openReplyChat();
  chat.account.backend.models.arrange([{ text: 'See the report.' }]);
  const error = { code: 'partial', message: 'Not sent: report.pdf', retryable: true };
  platform.failures.push({ status: 'partial_failed', receipts: [], error });
  await (
    await ask('Where is it?')
  ).outcome;
  await vi.waitFor(() => expect(state.size).toBe(0));
  expect(platform.texts).toEqual(['See the report.']);
});

test('files that the agent presents follow the answer, each once, and none from outside the task', async () => {
  const { chat, platform, ask, replies } = await openReplyChat();
  const folder = path.join(chat.directory, 'task');
  mkdirSync(folder);
  chat.asUser(() => getDatabase().update(chats).set({ worktreePath: folder }).run());
  const report = path.join(folder, 'report.txt');
  const chart = path.join(folder, 'chart.png');
  const plan = path.join(folder, 'plan.png');
  const outside = path.join(chat.directory, 'keys.txt');
  for (const file of [report, chart, plan, outside]) writeFileSync(file, 'text');
  symlinkSync(outside, path.join(folder, 'link.txt'));

  const { begun, end } = arrangeLongTurn(chat, [
    `Here it is. ![Keys](${outside}) [List](${report}) ![Chart](chart.png) ![Plan](plan.png)`,
  ]);
  await ask('Send me the report');
  await begun();
  const tool = createDeliveringPresentTool({ authorize: async ({ path: file }) => file });
  const call = { subChatId: 'sub-chat', visibility: { executionEnv: 'local' } } as HostToolCall;
  const input = { files: [{ path: chart }, { path: outside }] };
  expect(await chat.asUser(() => callTool(tool, input, call))).toMatchObject({
    structuredContent: {
      delivery: { channel: [{ status: 'sent' }, { status: 'failed' }] },
    },
  });

  const { replyDispatcher } = replies;
  const watch = replyDispatcher.getWatch('sub-chat')!;
  const files = [chart, report, report, `${folder}/./report.txt`, undefined];
  for (const [index, file] of [...files, path.join(folder, 'link.txt')].entries()) {
    const artifact = { artifactId: String(index), mediaType: 'file', path: file } as const;
    replyDispatcher.upsertPendingMedia(watch, { ...artifact, disposition: 'published' });
  }
  // The agent has removed this file again.
  const draft = { artifactId: 'draft', path: path.join(folder, 'draft.txt') };
  for (const metadata of [{ kind: 'created' }, { kind: 'created', isRemoved: true }] as const) {
    const artifact = { ...draft, mediaType: 'file', disposition: 'published', metadata } as const;
    replyDispatcher.upsertPendingMedia(watch, artifact);
  }
  end();
  await vi.waitFor(() => expect(platform.finals).toHaveLength(4));
  expect(platform.texts.slice(0, 2)).toEqual([
    'media',
    'Wait.\n\nHere it is. Keys List Chart Plan',
  ]);
  expect(platform.finals[2]?.presentation).toMatchObject({
    kind: 'media',
    items: [
      { fileName: 'report.txt', source: { path: realpathSync(report) } },
      { fileName: 'plan.png' },
    ],
  });
  expect(platform.texts[3]).toMatch(/: link\.txt$/);
});

test('a platform without growing messages gets what the agent writes between its tools', async () => {
  const platform = new RecordingPlatform({
    live: { text: false, card: false },
    toolProgress: 'append-summary',
  });
  const { chat, ask } = await openReplyChat(platform);
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  await ask('Hello');
  await begun();
  await vi.waitFor(() => expect(platform.texts).toEqual(['Wait.']));
  end();
  await vi.waitFor(() => expect(platform.texts).toEqual(['Wait.', 'Done.']));
  expect(platform.updates).toEqual([]);
});

test('a model that thinks before it answers sends no message of its own for that', async () => {
  const platform = new RecordingPlatform({
    live: { text: false, card: false },
    toolProgress: 'append-summary',
  });
  const { chat, ask } = await openReplyChat(platform);
  chat.account.backend.models.arrange([{ thinking: 'Let me see.', text: 'Done.' }]);
  await ask('Hello');
  await vi.waitFor(() => expect(platform.texts).toContain('Done.'));
  expect(platform.texts).toEqual(['Done.']);
});

test('after an identity switch nothing more is sent', async () => {
  const { chat, platform, ask, replies } = await openReplyChat();
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  const { outcome } = await ask('Hello');
  await begun();
  replies.replyDispatcher.invalidateForIdentitySwitch();
  end();
  await outcome;
  expect(replies.replyDispatcher.getDiagnostics()).toMatchObject({
    activeWatchCount: 0,
    disposedWatchCount: 1,
  });
  expect(platform.finals).toEqual([]);
  expect(replies.imPermissionBridge.tryIntercept(createMessage('yes'))).toBe(false);
});
