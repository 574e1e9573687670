import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { lazyCallToolName } from '#shared/mcp/permission-invocation.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { validateDeliveryOutcome } from '../framework/platform-adapter/delivery-outcome.ts';
import {
  createAutoReplyFinalMessageRequest,
  createPermissionFinalMessageRequest,
  createTextFinalMessageRequest,
} from '../framework/platform-adapter/message-requests.ts';
import { fileIdentity, mediaTypeOf } from '../framework/platform-adapter/reply-media.ts';
import { resolveChannelReplyMode, TAMBLO_FINAL_ONLY_CLIENT_ID_ENV } from './reply-mode.ts';
import { OpenReplies } from './open-replies.ts';
import type { DeliveryOutcome } from '../framework/plugins/reply-records.ts';
import { ReplyWatch } from './reply-watch.ts';
import { createMessage } from './test/reply-chat.ts';
import { sanitizeFreeText, toToolProgressStep } from './tool-progress.ts';

test('requests carry their target, and the same message has the same key', () => {
  const target = { channelId: 'slack', conversationId: 'C' };
  expect(createTextFinalMessageRequest({ ...target, text: 'Hi', format: 'markdown' })).toEqual({
    target: { ...target, conversationType: 'direct' },
    presentation: { kind: 'markdown', markdown: 'Hi', plainTextFallback: 'Hi' },
  });
  const permission = createPermissionFinalMessageRequest({
    ...target,
    requestId: 'call',
    title: 'Run?',
    subject: '',
    notes: '',
  });
  expect(permission).toMatchObject({
    idempotencyKey: 'permission:call',
    presentation: { actions: [{ id: 'allow', label: 'Allow' }, { id: 'deny' }, { id: 'stop' }] },
  });
  const state = { currentTask: null, pendingMessages: [], inboundMessage: createMessage('m1') };
  const keys = (['processing', 'queued'] as const).map(
    (status) =>
      createAutoReplyFinalMessageRequest({ context: { ...state, status } }).idempotencyKey,
  );
  expect(keys).toEqual(['auto-reply:m1:processing', 'auto-reply:m1:queued']);
});

test('an answer that went out while the disk was full does not count as cut off', () => {
  const stored = new Map<string, unknown>();
  let isFull = false;
  const write = (change: () => unknown): void => {
    if (isFull) throw new Error('database or disk is full');
    change();
  };
  const openReplies = new OpenReplies(() => ({
    get: (key) => stored.get(key),
    set: (key, value) => write(() => stored.set(key, value)),
    delete: (key) => write(() => stored.delete(key)),
  }));
  const target = { channelId: 'slack', conversationId: 'C', conversationType: 'direct' as const };
  const [first, second] = ['1', '2'].map((lane) => ({ lane, subChatId: 's', target }));
  openReplies.add(first!);
  isFull = true;
  expect(() => openReplies.remove(first!)).toThrow('full');
  expect(openReplies.list('slack')).toEqual([]);
  isFull = false;
  openReplies.add(second!);
  expect([...stored.values()]).toEqual([{ 2: expect.anything() as unknown }]);
});

test('the growing answer is the beginning of the complete one, whatever space the model puts before it', () => {
  const send = async (): Promise<void> => {};
  const input = { subChatId: 's', channelId: 'feishu', conversationId: 'C' };
  const watch = new ReplyWatch(input, 'progressive', { liveText: send, toolCard: send });
  watch.appendText('1', '\n\nOne ');
  expect(watch.describe(false)).toBe('One');
});

const error = { code: 'x', message: 'x', retryable: true };
test.each<[object, string[]]>([
  [{ status: 'sent' }, ['delivery_receipts_missing', 'sent_receipt_missing']],
  [{ status: 'partial_failed', receipts: [], parts: [{ error }] }, []],
  [{ status: 'failed', receipts: [] }, ['delivery_error_missing']],
  [{ status: 'lost' }, ['invalid_delivery_status', 'delivery_receipts_missing']],
  [{ status: 'suppressed', receipts: [] }, ['suppressed_reason_missing']],
])('the outcome %j has the issues %j', (outcome, codes) => {
  const issues = validateDeliveryOutcome(outcome as DeliveryOutcome);
  expect(issues.map(({ code }) => code)).toEqual(codes);
});

test.each([
  ['curl -H "Authorization: Bearer abc.def" x', 'curl -H "Authorization=***" x'],
  ['API_KEY=abc node x.js --password hunter2', 'API_KEY=*** node x.js --password=***'],
  [
    'echo bearer abc123; git clone https://ann:pw@x.org/y',
    'echo Bearer ***; git clone https://***@x.org/y',
  ],
  ["curl -H 'Cookie: a=b; c=d' x", "curl -H 'Cookie=***' x"],
  ['curl https://x.org/home/ann/x', 'curl https://x.org/home/ann/x'],
  ['cat /Users/ann/x /home/ann/y C:\\Users\\ann\\z', 'cat ~/x ~/y ~\\z'],
  ['a\n\n  b', 'a b'],
  [' \n ', undefined],
  ['tokenize the secretary', 'tokenize the secretary'],
])('"%s" is shown as "%s"', (text, shown) => {
  expect(sanitizeFreeText(text, 200)).toBe(shown);
});

test.each<[string, unknown, string, string | undefined]>([
  ['Bash', { command: 'x'.repeat(500) }, 'execute-command', `${'x'.repeat(120)}…`],
  ['WebFetch', { url: 'https://x.org/a?token=1' }, 'fetch-web', 'x.org'],
  ['WebFetch', { url: 'no address' }, 'fetch-web', undefined],
  ['Read', { file_path: '/home/ann/plan.md' }, 'read-file', 'plan.md'],
  ['Write', { path: 'C:\\work\\plan.md' }, 'write-file', 'plan.md'],
  ['Glob', { query: '*.ts', pattern: 5 }, 'search-files', '*.ts'],
  [
    `${builtinToolPrefix}${lazyCallToolName}`,
    { toolName: 'WebSearch', arguments: { query: 'tea' } },
    'search-web',
    'tea',
  ],
  ['SendMail', { to: 'ann' }, 'run-tool', undefined],
])('a call of %s with %j is summarised', (name, input, action, safeDetail) => {
  expect(toToolProgressStep('call', { name, input })).toMatchObject({ action, safeDetail });
});

test('a file is recognised by its real path and content', async () => {
  const file = path.join(temporaryDirectory(), 'a.txt');
  writeFileSync(file, 'one');
  const identify = (allowed?: string[]) =>
    fileIdentity({ source: { kind: 'local-file', path: file } }, allowed && new Set(allowed));
  const first = await identify();
  writeFileSync(file, 'two');
  const second = await identify([first!.realPath]);
  expect(second?.realPath).toBe(first?.realPath);
  expect(second?.key).not.toBe(first?.key);
  expect(await identify([])).toBeUndefined();
});

test('only what chat apps can show is sent as a picture or video', () => {
  const files = ['chart.PNG', 'talk.mp4', 'logo.svg', 'plan.dwg', 'index.ts'];
  expect(files.map(mediaTypeOf)).toEqual(['image', 'video', 'file', 'file', 'file']);
});

test('only the named Tamblo application gets complete answers only', () => {
  const environment = { [TAMBLO_FINAL_ONLY_CLIENT_ID_ENV]: ' app ' };
  const modeOf = (channelId: string, clientId: string) =>
    resolveChannelReplyMode(channelId, { clientId }, environment);
  expect([modeOf('tamblo', 'app '), modeOf('tamblo', 'b'), modeOf('slack', 'app')]).toEqual([
    'final-only',
    'progressive',
    'progressive',
  ]);
  expect(resolveChannelReplyMode('tamblo', { clientId: '' }, {})).toBe('progressive');
});
