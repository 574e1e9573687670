import { fireEvent, screen } from '@testing-library/react';
import { createRef } from 'react';
import { expect, it, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { AddressField } from './address-field.tsx';

it.each([
  ['example.org', 'https://example.org/'],
  ['localhost:3000/a', 'http://localhost:3000/a'],
  ['intranet:8080/a', 'https://intranet:8080/a'],
])('completes the address %s', async (typed, url) => {
  const navigate = vi.fn<(url: string) => void>();
  const { user } = await renderScreen(
    <AddressField address="" field={createRef()} isFocused={false} onNavigate={navigate} />,
  );
  await user.type(await screen.findByLabelText('Web address'), `${typed}{Enter}`);
  expect(navigate).toHaveBeenCalledExactlyOnceWith(url);
});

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
