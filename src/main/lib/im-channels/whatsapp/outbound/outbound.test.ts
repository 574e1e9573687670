import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import type { DeliveryOutcome } from '../../framework/plugins/reply-records.ts';
import { persistLidMapping } from '../auth/lid-mapping.ts';
import { createTestAuth } from '../test/linked-account.ts';
import { clientError } from '../test/whatsapp-stand-in.ts';
import { DeliveryWaiter } from './delivery-waiter.ts';
import { Error463Repair } from './error-463-repair.ts';
import { baseName, buildMediaContent, readOutboundMedia } from './media-content.ts';
import { OutboundMessages } from './outbound-messages.ts';
import { PendingDeliveries } from './pending-deliveries.ts';
import { combineOutcomes } from './replies.ts';
import { MAX_MESSAGES, RETENTION_MS, WhatsAppRetryMessageStore } from './retry-message-store.ts';
import { buildError463DeliveryError, isRetryableSendError } from './send-errors.ts';
import { jidToSignalSessionIds } from './signal-sessions.ts';

type Part = NonNullable<DeliveryOutcome['parts']>[number];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('tells which parts of a reply are worth another try', () => {
  const receipt = { channelId: 'whatsapp', platformMessageId: '1', timestamp: 0 };
  const sent: Part = { partId: 'text-1', status: 'sent', receipts: [receipt] };
  const fail = (retryable: boolean): Part => {
    const error = { code: 'x', message: 'no', retryable };
    return { partId: 'media-1', status: 'failed', receipts: [], error };
  };
  const combine = (...parts: Part[]) => {
    const receipts = parts.flatMap((part) => part.receipts);
    const { status, retry, error } = combineOutcomes(receipts, parts);
    return [status, retry?.strategy, error?.retryable];
  };
  expect(combine(sent, fail(false))).toEqual(['partial_failed', 'none', false]);
  expect(combine(sent, fail(false), fail(true))).toEqual([
    'partial_failed',
    'retry-failed-parts',
    true,
  ]);
  expect(combine(fail(false))).toEqual(['failed', 'none', false]);
  expect(combine(sent)).toEqual(['sent', undefined, undefined]);
  expect(combine()).toEqual(['suppressed', 'none', undefined]);
});

it.each([
  [new Error('Connection Closed'), true],
  [{ message: 'Request timed out' }, true],
  [new Error('rate-overlimit'), true],
  [clientError(408), true],
  [clientError(503), true],
  [clientError(404), false],
  ['Connection Closed', false],
  [null, false],
])('can repeat a message after %s: %s', (error, isRetryable) => {
  expect(isRetryableSendError(error)).toBe(isRetryable);
});

describe('a message', () => {
  const send = async (answers: (Error | { key: { id?: string } })[], hasSocket = true) => {
    const ids: (string | undefined)[] = [];
    const sendMessage = async (_jid: string, _content: object, opts?: { messageId?: string }) => {
      ids.push(opts?.messageId);
      const answer = answers.shift()!;
      if (answer instanceof Error) throw answer;
      return answer;
    };
    const messages = new OutboundMessages({
      getSocket: () => (hasSocket ? ({ sendMessage } as never) : undefined),
      authDir: '/nowhere',
      deliveries: new PendingDeliveries(),
      timelocks: { getActiveReachoutTimelock: async () => undefined },
      trackOutboundMessage: () => {},
      signal: new AbortController().signal,
      log,
    });
    const route = { chatJid: '49@s.whatsapp.net', fallbackChatJids: [] };
    const outcome = messages
      .sendTrackedMessage(route, { text: 'hi' }, { messageId: 'M1' })
      .catch((error: Error) => error.message);
    await vi.runAllTimersAsync();
    return { outcome: await outcome, ids };
  };

  it('keeps its id when it is sent again, so that nobody sees it twice', async () => {
    const answers = [new Error('Connection Closed'), { key: { id: 'M1' } }];
    expect(await send(answers)).toEqual({ outcome: 'M1', ids: ['M1', 'M1'] });
  });

  it('is given up with the reason', async () => {
    const refusals = await send([clientError(404, 'not found')]);
    expect(refusals).toEqual({ outcome: 'not found', ids: ['M1'] });
    expect((await send([], false)).outcome).toBe('Socket not available');
    const message = 'WhatsApp send response did not include a message ID';
    expect((await send([{ key: {} }])).outcome).toBe(message);
  });
});

it('repairs a session once for several reports in a row', async () => {
  const repairs: string[] = [];
  const repair = new Error463Repair({
    deliveries: new PendingDeliveries(),
    recreateSocketForRepair: async () => {},
    redeliverAfterSessionRepair: async (id) => void repairs.push(id),
    log,
  });
  const report = () => repair.handleError463('M1', '49@s.whatsapp.net', 'ack');
  repair.handleError463(undefined, '49@s.whatsapp.net', 'ack');
  report();
  await vi.advanceTimersByTimeAsync(3000);
  report();
  await vi.advanceTimersByTimeAsync(3000);
  expect(repairs).toEqual(['M1']);
  await vi.advanceTimersByTimeAsync(5000);
  report();
  await vi.advanceTimersByTimeAsync(1000);
  expect(repairs).toEqual(['M1', 'M1']);
});

it('fails a message whose repair never ends, or ends with the connection', async () => {
  const deliveries = new PendingDeliveries();
  const repair = new Error463Repair({
    deliveries,
    recreateSocketForRepair: () => new Promise(() => {}),
    redeliverAfterSessionRepair: async () => {},
    log,
  });
  const refuse = (id: string) => {
    const delivery = new DeliveryWaiter(100);
    const pending = { chatJid: '', fallbackChatJids: [], content: {}, opts: {}, authDir: '' };
    repair.handleError463(id, '49@s.whatsapp.net', 'ack');
    deliveries.registerPendingDelivery(id, { ...pending, getSocket: () => undefined, delivery });
    return delivery.settled.catch((error: Error) => error.message);
  };
  const stuck = refuse('M1');
  await vi.advanceTimersByTimeAsync(2 * 60_000);
  expect(await stuck).toBe('WhatsApp message delivery was not repaired');
  const closed = refuse('M2');
  repair.dispose();
  expect(await closed).toBe('WhatsApp session closed');
});

it('says until when WhatsApp restricts the account', () => {
  const lock = { enforcementType: 'X', isActive: true };
  const describeError = (endsAtMs?: number) =>
    buildError463DeliveryError({ repairAttempts: 2 }, { ...lock, endsAtMs }).message;
  expect([describeError(0), describeError()]).toEqual([
    'WhatsApp companion outbound is restricted until 1970-01-01T00:00:00.000Z',
    'WhatsApp companion outbound is temporarily restricted',
  ]);
  expect(buildError463DeliveryError({ repairAttempts: 2 }).message).toBe(
    'WhatsApp rejected outbound message with error 463 after 2 repair attempt(s)',
  );
});

it('keeps sent messages for the devices that ask for them again', () => {
  const own = ['49:2@s.whatsapp.net', '7@lid'];
  const store = new WhatsAppRetryMessageStore(() => own);
  const remember = (id: string, remoteJid: string, fromMe = true) =>
    store.remember([{ key: { id, remoteJid, fromMe }, message: { conversation: id } }]);
  remember('A', '50@s.whatsapp.net');
  remember('B', '51@s.whatsapp.net', false);
  remember('C', '49@s.whatsapp.net');
  const found = (id: string, remoteJid: string, fromMe?: boolean) =>
    store.find({ id, remoteJid, fromMe })?.conversation;
  expect(found('A', '50:1@s.whatsapp.net')).toBe('A');
  expect(found('A', '50@s.whatsapp.net', false)).toBeUndefined();
  expect(found('A', '7@lid')).toBeUndefined();
  expect(found('B', '51@s.whatsapp.net')).toBeUndefined();
  expect(found('C', '7@lid')).toBe('C');

  for (let index = 0; index < MAX_MESSAGES; index += 1) remember(`N${index}`, '50@s.whatsapp.net');
  expect(found('C', '7@lid')).toBeUndefined();
  expect(found('N0', '50@s.whatsapp.net')).toBe('N0');
  vi.advanceTimersByTime(RETENTION_MS);
  expect(found('N0', '50@s.whatsapp.net')).toBeUndefined();
});

it('builds a message for each type of file', async () => {
  const bytes = Buffer.from('x');
  const file = { bytes, mimeType: 'audio/ogg', fileName: 'a.ogg' };
  expect(buildMediaContent({ mediaType: 'audio' }, file)).toEqual({
    audio: bytes,
    mimetype: 'audio/ogg',
    ptt: true,
  });
  expect(buildMediaContent({ mediaType: 'file', fileName: 'Report.pdf' }, file)).toEqual({
    document: bytes,
    mimetype: 'audio/ogg',
    fileName: 'Report.pdf',
  });
  expect([String.raw`C:\out\plan.pdf`, '/a/b.txt', '/'].map(baseName)).toEqual([
    'plan.pdf',
    'b.txt',
    'file',
  ]);
  expect(await readOutboundMedia('/nowhere/a.png', log)).toBeUndefined();
});

it('finds every session with the devices of a user', async () => {
  vi.useRealTimers();
  const { files, auth, authDir } = await createTestAuth();
  await persistLidMapping(files, authDir, '777@lid', '49');
  for (const id of ['49.5', '777_1.0', '777_1.5', '490.0']) {
    await auth.files.writeIdentityAuthFile(authDir, `session-${id}.json`, '{}');
  }
  const resolve = (jid: string) => {
    const [, user, device, server] = /^(\d+):(\d+)@(.+)$/.exec(jid)!;
    return `${user}${server === 'lid' ? '_1' : ''}.${device}`;
  };
  const list = async (jid: string, resolveAddress?: typeof resolve) =>
    (await jidToSignalSessionIds(jid, files, authDir, resolveAddress)).toSorted();
  expect(await list('49@s.whatsapp.net')).toEqual(['49.0', '49.5', '777.0', '777_1.0', '777_1.5']);
  expect(await list('777:8@lid', resolve)).toEqual([
    '49.0',
    '49.5',
    '777.8',
    '777_1.0',
    '777_1.5',
    '777_1.8',
  ]);
  expect(await list('g@g.us')).toEqual([]);
});
