import { expect, test } from 'vitest';
import type { CommandLineToolAction } from '#shared/cli-connectors/command-line-tool.ts';
import { trackKpwAction } from './action-tracking.ts';

test.each<[CommandLineToolAction, string[], string[]]>([
  ['enable', ['kpw_enable_start', 'kpw_enable_success'], ['kpw_enable_start', 'kpw_enable_failed']],
  ['disable', ['kpw_disable'], []],
  ['sign-in', ['kpw_auth_start'], ['kpw_auth_start', 'kpw_auth_failed']],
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
