import { expect, test } from 'vitest';
import {
  APP_INPUT_BOX_RESPONSE,
  APP_VIEWS_RESPONSE,
  type AppViewProjection,
} from '#shared/apps/views.ts';
import { errorMessage } from '#shared/errors.ts';
import { agentViews, inputBoxes, PageRequests } from './page-requests.ts';

const names = { serverName: 'nkapp.one', subChatId: 's' };
const projection = {} as AppViewProjection;
const withCode = (code: string) => expect.objectContaining({ code }) as Error;

function send(kind: 'open' | 'close' | 'presentation', assertCurrent = () => undefined as void) {
  let closeWindow = (): void => undefined;
  const requests = new PageRequests(agentViews, (_id, onClosed) => {
    closeWindow = onClosed;
    return () => undefined;
  });
  const seen: string[] = [];
  const stop = new AbortController();
  const options = { webContentsId: 1, assertCurrent, signal: stop.signal };
  const answer = requests.send({ kind, projection, ...names }, options);
  answer.catch(() => undefined);
  requests.subscribe(1, ({ requestId }) => seen.push(requestId));
  requests.subscribe(2, () => seen.push('other window'));
  expect(seen).toHaveLength(1);
  const [requestId = ''] = seen;
  const reply = (given: object, page = 1, server = names.serverName) =>
    requests.accept(server, 's', { kind: APP_VIEWS_RESPONSE, requestId, ...given }, page);
  return { requests, requestId, answer, reply, stop, closeWindow: () => closeWindow() };
}

test('a window admits a request once, and then answers it', async () => {
  const { requests, requestId, answer, reply } = send('open');
  expect(() => requests.admit(requestId, 2)).toThrow(withCode('CAPABILITY_REVOKED'));
  expect(requests.admit(requestId, 1)).toEqual({ admitted: true });
  expect(() => requests.admit(requestId, 1)).toThrow(withCode('INVALID_REQUEST'));
  expect(reply({ kind: 'other' })).toBe(false);
  // None of these is from the window that was asked.
  expect([reply({ requestId: 7 }), reply({ ok: true }, 2), reply({ ok: true }, 1, 'x')]).toEqual([
    true,
    true,
    true,
  ]);
  reply({ ok: true, value: { layoutId: 'tab' } });
  expect(await answer).toEqual({ layoutId: 'tab' });
  expect(() => requests.admit(requestId, 1)).toThrow(withCode('INVOCATION_CANCELLED'));
});

const failed = { ok: false, error: { code: 'SESSION_BUSY', message: 'Busy' } };
const cancelled = { closeOutcome: 'cancelled' };
test.each([
  ['open', { ok: true }, 'View request was not admitted'],
  ['close', { ok: true, value: { closeOutcome: 'closed' } }, 'View request was not admitted'],
  ['close', { ok: true, value: cancelled }, cancelled],
  ['close', failed, 'Busy'],
  ['presentation', { ok: true, value: 1 }, 1],
  ['presentation', { ok: false, error: { code: 'MADE_UP' } }, 'Agent View operation failed'],
] as const)('without an admission, %s answered with %j gives %j', async (kind, given, result) => {
  const { answer, reply } = send(kind);
  reply(given);
  expect(await answer.catch(errorMessage)).toEqual(result);
});

test('a request ends with its caller, its window and its time', async () => {
  const { answer, stop } = send('open');
  stop.abort();
  await expect(answer).rejects.toThrow(withCode('INVOCATION_CANCELLED'));
  const second = send('open');
  second.closeWindow();
  await expect(second.answer).rejects.toThrow(withCode('CAPABILITY_REVOKED'));
  const stale = new Error('Stale');
  const third = send('open', () => {
    throw stale;
  });
  expect(() => third.requests.admit(third.requestId, 1)).toThrow(stale);
  await expect(third.answer).rejects.toThrow(stale);

  const boxes = new PageRequests(inputBoxes, () => () => undefined);
  const options = { webContentsId: 1, assertCurrent: () => undefined, deadlineAt: Date.now() };
  const late = boxes.send({ kind: 'input-box', payload: null, ...names }, options);
  await expect(late).rejects.toThrow(withCode('DEADLINE_EXCEEDED'));
  expect(boxes.accept('x', 's', { kind: APP_INPUT_BOX_RESPONSE }, 1)).toBe(true);
});
