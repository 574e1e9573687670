import { fireEvent, screen, waitFor } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import ProtectionsSection from './protections-section.tsx';

it('saves only a valid new threshold, shows the stored one after a failure, and locks managed switches', async () => {
  const settings = {
    vzxStrictReadControl: false,
    sensitiveDataDetectionEnabled: true,
    fileDeleteProtectionEnabled: true,
    bulkDeleteProtectionEnabled: true,
    bulkDeleteThreshold: 50,
  };
  const saved: unknown[] = [];
  const outcomes: unknown[] = [];
  await renderScreen(<ProtectionsSection />, {
    'security.getSettings': () => ({
      ...settings,
      isCenterEnabled: true,
      managed: ['fileDeleteProtectionEnabled'],
    }),
    'security.updateSettings': ({ bulkDeleteThreshold }) => {
      saved.push(bulkDeleteThreshold);
      if (bulkDeleteThreshold === 7) throw new Error('Disk full');
      return Object.assign(settings, { bulkDeleteThreshold });
    },
    'security.track': ({ outcome, phase }) => void outcomes.push(outcome ?? phase),
  });
  const field = await screen.findByRole<HTMLInputElement>('spinbutton');
  for (const value of ['0', '50001', '12.5', '', '50', '7']) {
    fireEvent.change(field, { target: { value } });
    fireEvent.blur(field);
    await waitFor(() => expect(field.value).toBe('50'));
  }
  expect(saved).toEqual([7]);
  await waitFor(() => expect(outcomes).toEqual(['requested', 'failed']));
  expect(screen.getByRole('switch', { name: 'Delete only to the trash' })).toHaveProperty(
    'disabled',
    true,
  );
});
