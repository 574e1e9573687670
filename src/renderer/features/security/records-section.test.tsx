import { screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import RecordsSection from './records-section.tsx';

it('names the user only for decisions that were made in the window or on the phone', async () => {
  const surfaces = ['desktop', 'agent', 'slack'];
  const records = surfaces.map((decisionSurface, id) => ({
    id,
    decisionSurface,
    approvalMethod: 'user' as const,
    decision: 'allow' as const,
    summary: 'touch a',
    createdAt: 0,
    riskLevel: 'low' as const,
  }));
  const { user } = await renderScreen(<RecordsSection />, {
    'security.getSettings': () => ({ isCenterEnabled: true, managed: [] }),
    'security.getOverview': () => ({
      approvalCount30Days: 0,
      protectionCount30Days: 0,
      protectedDays: 1,
    }),
    'security.listProtections': () => ({ records: [], total: 0 }),
    'security.listApprovals': () => ({ records, total: records.length }),
    'security.track': () => {},
  });
  await user.click(await screen.findByRole('tab', { name: 'Approvals' }));
  for (const title of ['You approved', 'Another task approved', 'Approved in a chat app'])
    expect(await screen.findAllByText(title)).toHaveLength(1);
});
