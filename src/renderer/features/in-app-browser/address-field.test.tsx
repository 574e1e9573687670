import { fireEvent, screen } from '@testing-library/react';
import { createRef } from 'react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { AddressField } from './address-field.tsx';

it('keeps a half typed address while another window is in front, but not when the user moves on', async () => {
  const { user } = await renderScreen(
    <>
      <AddressField
        address="https://example.com"
        field={createRef()}
        isFocused={false}
        onNavigate={() => {}}
      />
      <button>Elsewhere</button>
    </>,
  );
  const field = await screen.findByLabelText<HTMLInputElement>('Web address');
  await user.click(field);
  await user.keyboard('exam');
  // The window loses the focus and gets it back. The field stays the active element.
  fireEvent.blur(field);
  fireEvent.focus(field);
  await user.keyboard('ple.org');
  expect(field.value).toBe('example.org');
  await user.click(screen.getByText('Elsewhere'));
  expect(field.value).toBe('https://example.com');
});
