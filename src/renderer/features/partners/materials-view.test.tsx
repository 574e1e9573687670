import { act, screen } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import type { GuestViewEvent } from '#shared/guest-view.ts';
import MaterialsView from './materials-view.tsx';

const events = new Emitter<GuestViewEvent>();
let view = 0;

beforeEach(() => {
  const post = (message: { view: number }): void => void (view = message.view);
  vi.stubGlobal('shell', { channel: () => ({ post, listen: events.on }) });
  return () => vi.unstubAllGlobals();
});

test('a library that has closed is opened again, or offered again, but never left empty', async () => {
  const answers = [true, true, false];
  const opened = vi.fn<() => boolean>(() => answers.shift()!);
  await renderScreen(<MaterialsView />, {
    'materials.open': opened,
    'materials.refreshMembership': () => true,
  });
  await screen.findByRole('textbox', { name: 'Materials' });
  // The view answers with its id.
  act(() => void window.dispatchEvent(new Event('resize')));
  const tell = (state: object | null) =>
    act(async () => events.emit({ type: 'state', view, state } as GuestViewEvent));
  const site = { address: 'https://materials.example/', title: '', failure: null };
  for (const times of [2, 3]) {
    await tell(site);
    await tell(null);
    await vi.waitFor(() => expect(opened).toHaveBeenCalledTimes(times));
  }
  await screen.findByRole('button', { name: 'Try again' });
});
