import { fireEvent, screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { GpuAccelerationRow } from './gpu-acceleration-row.tsx';

it('shows the stored answer after a change', async () => {
  await renderScreen(<GpuAccelerationRow />, {
    'debug.getGpuAccelerationSettings': () => ({ enabled: true, supported: true }),
    'debug.setGpuAccelerationEnabled': ({ enabled }) => ({ enabled, supported: true }),
  });
  fireEvent.click(await screen.findByRole('switch', { checked: true }));
  expect(await screen.findByRole('switch', { checked: false })).toHaveProperty('disabled', false);
});

it('disables the switch and says why where the system decides', async () => {
  await renderScreen(<GpuAccelerationRow />, {
    'debug.getGpuAccelerationSettings': () => ({ enabled: false, supported: false }),
  });
  await screen.findByText('This cannot be changed on this system.');
  expect(screen.getByRole('switch')).toHaveProperty('disabled', true);
});
