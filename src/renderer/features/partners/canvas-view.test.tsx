import { act, screen } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { PageRoot } from '#renderer/bootstrap/page-root.tsx';
import { PageSessionContext } from '#renderer/platform/identity/page-context.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { partnerCanvasFlag } from '#shared/partners/materials.ts';
import { eventually } from '#test/eventually.ts';
import CanvasView from './canvas-view.tsx';

beforeEach(() => {
  const channel = { post() {}, listen: () => () => {} };
  vi.stubGlobal('shell', { channel: () => channel });
  return () => vi.unstubAllGlobals();
});

const nextEvent = (on: Emitter['on']) => new Promise<void>((resolve) => on(() => resolve()));

test('a user who leaves the canvas and comes back at once finds it as it was', async () => {
  const calls: string[] = [];
  const [prepare, capture] = [new Emitter(), new Emitter()];
  let count = 0;
  const { session, rerender, ...page } = await renderScreen(<CanvasView />, {
    'settings.getFeatureFlags': () => ({ [partnerCanvasFlag.name]: true }),
    async 'flicko.prepareGuest'() {
      count += 1;
      const id = `guest-${count}`;
      await nextEvent(prepare.on);
      return { id, slot: id };
    },
    'flicko.configureGuest': () => undefined,
    'flicko.onGuestEvent': () => [{ type: 'ready' }, { type: 'visibility', isVisible: true }],
    'flicko.presentGuest': ({ id, placement }) =>
      void calls.push(`${id} is ${placement.visible ? 'shown' : 'placed'}`),
    async 'flicko.captureGuest'({ epoch }) {
      calls.push('capture');
      await nextEvent(capture.on);
      return { id: 'picture', epoch, width: 1, height: 1, layers: [] };
    },
    'flicko.freezeGuest'() {
      calls.push('freeze');
      return true;
    },
    'flicko.restoreGuest': () => void calls.push('restore'),
    'flicko.releaseGuest': ({ id }) => void calls.push(`${id} is released`),
  });
  const show = (isShown: boolean): void =>
    rerender(
      <PageRoot services={page} queryClient={page.queryClient}>
        <PageSessionContext value={session}>{isShown && <CanvasView />}</PageSessionContext>
      </PageRoot>,
    );
  await eventually(() => count).toBe(1);
  show(false);
  show(true);
  await eventually(() => count).toBe(2);
  await act(async () => prepare.emit());
  await screen.findByRole('textbox');
  // The first guest stays, although nobody has seen it yet.
  await eventually(() => calls).toContain('guest-2 is released');
  expect(calls).toContain('guest-1 is placed');

  calls.length = 0;
  show(false);
  await eventually(() => calls).toEqual(['capture']);
  show(true);
  await eventually(() => calls).toContain('restore');
  await act(async () => capture.emit());
  await screen.findByRole('textbox');
  expect(calls).not.toContain('freeze');
  expect(count).toBe(2);
});
