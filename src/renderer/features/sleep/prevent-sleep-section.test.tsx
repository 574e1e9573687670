import { screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import PreventSleepSection from './prevent-sleep-section.tsx';

it('follows the setting when somebody else changes it', async () => {
  let isOn = false;
  let announce = (): void => {};
  const changed = new Promise<void>((resolve) => (announce = resolve));
  await renderScreen(<PreventSleepSection />, {
    'power.isPreventSleepEnabled': () => isOn,
    'power.preventSleepChanges': async function* () {
      await changed;
      yield;
    },
  });
  const control = await screen.findByRole('switch');
  expect(control.getAttribute('aria-checked')).toBe('false');
  isOn = true;
  announce();
  await expect.poll(() => control.getAttribute('aria-checked')).toBe('true');
});
