import { expect, test } from 'vitest';
import { DesktopControlSwitch } from './switch.ts';

test("one user's consent does not open the interface for the next one", async () => {
  const consents = new Map<string, boolean>();
  let user = 'ann';
  let openings = 0;
  const control = new DesktopControlSwitch({
    isEnabled: () => consents.get(user) === true,
    setEnabled: (isEnabled) => void consents.set(user, isEnabled),
    async open() {
      openings++;
      return async () => {
        openings--;
      };
    },
  });
  await control.follow();
  expect(openings).toBe(0);
  await control.setEnabled(true);
  expect([openings, control.status]).toEqual([1, { isEnabled: true, isOpen: true }]);
  user = 'bob';
  await control.follow();
  expect([openings, control.status]).toEqual([0, { isEnabled: false, isOpen: false }]);
  user = 'ann';
  await control.follow();
  expect(openings).toBe(1);
});
