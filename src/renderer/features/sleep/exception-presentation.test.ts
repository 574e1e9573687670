import { expect, it } from 'vitest';
import { ExceptionPresentationService } from './exception-presentation.ts';

const result = {
  checkId: 'system-sleep',
  cause: 'system_sleep',
  action: 'open_prevent_sleep_settings',
  eventId: 'a'.repeat(64),
};

it('shows an event once, and again only after it could not be shown', () => {
  const service = new ExceptionPresentationService();
  const fail = (): boolean => {
    throw new Error('no window');
  };
  expect(
    [fail, () => false, () => true, () => true].map((show) => service.present(result, show)),
  ).toEqual([false, false, true, false]);
  for (const change of [{ eventId: 'A'.repeat(64) }, { eventId: 'b'.repeat(63) }, { cause: 'x' }]) {
    expect(service.present({ ...result, ...change }, () => true)).toBe(false);
  }
});
