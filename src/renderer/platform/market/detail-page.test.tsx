import { screen } from '@testing-library/react';
import { Plug } from 'lucide-react';
import { useState } from 'react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { DetailPage } from './detail-page.tsx';

function Market() {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <div hidden={isOpen}>
        <button type="button" onClick={() => setIsOpen(true)}>
          Weekly report
        </button>
      </div>
      {isOpen && (
        <DetailPage title="Weekly report" icon={Plug} facts={[]} onBack={() => setIsOpen(false)}>
          Writes a report
        </DetailPage>
      )}
    </>
  );
}

it('takes the focus from the card that opened it, and gives it back', async () => {
  const { user } = await renderScreen(<Market />);
  await user.click(screen.getByRole('button', { name: 'Weekly report' }));
  expect(document.activeElement).toBe(screen.getByRole('article', { name: 'Weekly report' }));
  await user.click(screen.getByRole('button', { name: 'Back' }));
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Weekly report' }));
});
