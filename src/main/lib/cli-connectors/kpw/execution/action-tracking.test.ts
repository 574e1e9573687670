import { expect, test } from 'vitest';
import type { CommandLineToolAction } from '#shared/cli-connectors/command-line-tool.ts';
import { trackKpwAction, trackKpwSilentAuth } from './action-tracking.ts';

test.each<[CommandLineToolAction, string[], string[]]>([
  ['enable', ['kpw_enable_start', 'kpw_enable_success'], ['kpw_enable_start', 'kpw_enable_failed']],
  ['disable', ['kpw_disable'], []],
  ['sign-in', ['kpw_auth_start', 'kpw_auth_success'], ['kpw_auth_start', 'kpw_auth_failed']],
  ['update', [], []],
])('records how "%s" has gone', async (action, expected, expectedAfterFailure) => {
  const seen: string[] = [];
  const track = ({ event_type: type }: { event_type: string }) => void seen.push(type);
  await trackKpwAction(action, async () => {}, track);
  expect(seen.splice(0)).toEqual(expected);
  const refused = trackKpwAction(action, () => Promise.reject(new Error('No disk')), track);
  await expect(refused).rejects.toThrow('No disk');
  expect(seen).toEqual(expectedAfterFailure);
});

test.each([
  ['success', async () => 'token'],
  ['failure', async () => Promise.reject(new Error('Offline'))],
])('records that fetching the credential ended in %s', async (result, fetchCredential) => {
  const seen: unknown[] = [];
  const track = ({ event_type: type, ...fields }: { event_type: string; result?: unknown }) =>
    void seen.push([type, fields.result]);
  await trackKpwSilentAuth(fetchCredential, track).catch(() => {});
  expect(seen).toEqual([
    ['kpw_silent_auth_start', undefined],
    ['kpw_silent_auth_finish', result],
  ]);
});

test('a sign-in that the user cancels has not failed', async () => {
  const seen: string[] = [];
  const cancel = async () => AbortSignal.abort().throwIfAborted();
  const track = ({ event_type: type }: { event_type: string }) => void seen.push(type);
  await expect(trackKpwAction('sign-in', cancel, track)).rejects.toThrow('aborted');
  expect(seen).toEqual(['kpw_auth_start']);
});
