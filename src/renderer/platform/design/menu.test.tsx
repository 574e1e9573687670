import { render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { MenuAt } from './menu.tsx';

test('an entry keeps its element when another one joins the open menu', async () => {
  const show = (...labels: string[]) => (
    <MenuAt
      entries={labels.map((label) => ({ label }))}
      place={{ x: 0, y: 0 }}
      onClose={() => {}}
    />
  );
  const { rerender } = render(show('Change name', 'Archive'));
  const item = await screen.findByRole('menuitem', { name: 'Archive' });
  rerender(show('Usage', 'Change name', 'Archive'));
  expect(screen.getByRole('menuitem', { name: 'Archive' })).toBe(item);
});
