import { createHmac } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { getMachineId } from '#main/lib/observability/machine-id.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { eventually } from '#test/eventually.ts';
import { FeedbackConfirmationScheduler } from './confirmation-scheduler.ts';
import { buildSignedHeaders, parseFeedbackServerErrorBody } from './transport.ts';
import { isRemoteLogFeedback } from './types.ts';

it('signs the length of the body, for the device and the version', () => {
  const request = {
    requestId: 'r1',
    path: '/api/v1/feedback/r1',
    contentType: 'application/json',
    contentLength: 12,
    version: '1.2.3',
  };
  const headers = buildSignedHeaders(request);
  const machineId = getMachineId();
  expect(headers).toMatchObject({
    'X-Version': '1.2.3',
    'X-Machine-Id': machineId,
    'X-Machine-Code': '',
    'X-Content-Length': '12',
  });
  expect(headers).not.toHaveProperty('X-Account-Token');
  const time = headers['X-Client-Timestamp'];
  const text = ['PUT', request.path, 'r1', machineId, time, sha256Hex('12')].join('\n');
  const key = sha256Hex(`:1.2.3:${machineId}`);
  const signature = createHmac('sha256', key).update(text).digest('hex');
  expect(headers.Authorization).toBe(`Signature ${signature}`);
  expect(buildSignedHeaders({ ...request, version: ' ' })['X-Version']).toBe('dev');
  const assertActive = (): void => {
    throw new Error('signed out');
  };
  expect(() => buildSignedHeaders({ ...request, assertActive })).toThrow('signed out');
});

it.each([
  ['{"message":[" a ","","b",1],"code":" X "}', { message: 'a; b', code: 'X' }],
  ['{"message":" gone ","code":7}', { message: 'gone' }],
  ['{"message":" ","code":"X"}', { message: 'Feedback upload failed with status 500', code: 'X' }],
  ['<html>', { message: 'Feedback upload failed with status 500' }],
  ['["a"]', { message: 'Feedback upload failed with status 500' }],
])('reads the refusal %s', (body, expected) => {
  expect(parseFeedbackServerErrorBody(body, 500)).toEqual(expected);
});

it('recognises the logs that support has asked for', () => {
  const facts = {
    remoteLogRequestId: 'r1',
    remoteLogTaskId: 'ABCDEF01-2345-6789-abcd-ef0123456789',
    remoteLogBinding: 'ab'.repeat(32),
  };
  const check = (extra: unknown, origin?: string) => {
    const text = typeof extra === 'string' ? extra : JSON.stringify(extra);
    return isRemoteLogFeedback({ requestId: 'r1', origin, initiate: { extra: text } as never });
  };
  expect(check(facts)).toBe(true);
  expect(check('', 'remote-log-collection')).toBe(true);
  for (const wrong of [
    { ...facts, remoteLogRequestId: 'r2' },
    { ...facts, remoteLogTaskId: 'one' },
    { ...facts, remoteLogBinding: 'AB'.repeat(32) },
    JSON.stringify(facts).padEnd(4097),
    '{',
  ]) {
    expect(check(wrong)).toBe(false);
  }
});

it('wakes once for all deadlines that have passed, and never after it was disposed', async () => {
  let wakes = 0;
  const errors: unknown[] = [];
  const wake = (): void => {
    wakes += 1;
    throw new Error('offline');
  };
  const scheduler = new FeedbackConfirmationScheduler(wake, (error) => errors.push(error));
  scheduler.schedule('a', Date.now() - 1000);
  scheduler.schedule('b', Date.now() - 10);
  scheduler.schedule('later', Date.now() + 60_000);
  await eventually(() => errors.length).toBe(1);
  scheduler.schedule('later', 0);
  scheduler.cancel('later');
  scheduler.schedule('c', 0);
  scheduler.dispose();
  scheduler.schedule('d', 0);
  await wait(20);
  expect(wakes).toBe(1);
});
