import { expect, it, onTestFinished } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import type { PageSession } from '../identity/page-session.ts';
import { type FramedView, ViewFrames } from './view-frames.ts';

it('ends the views of one identity, and not those of the next', async () => {
  const frames = new ViewFrames<FramedView>();
  const slot = document.createElement('div');
  document.body.append(slot);
  onTestFinished(async () => {
    await frames.dispose();
    slot.remove();
  });
  const released: string[] = [];
  const open = (name: string, untilSaved?: Promise<void>): void => {
    const frame = document.createElement('iframe');
    frames.show(name, slot, () => ({
      frame,
      load: () => undefined,
      setVisible: () => undefined,
      canSuspend: async () => true,
      async release() {
        await untilSaved;
        frame.remove();
        released.push(name);
      },
    }));
  };
  const changed = new Emitter();
  const identity = { onChanged: changed.on };
  const createSession = (): PageSession => ({ isCurrent: () => false }) as PageSession;

  frames.follow(identity, createSession());
  let save = (): void => undefined;
  open('old', new Promise((resolve) => (save = resolve)));
  frames.park('old');
  changed.emit();
  expect(frames.get('old')).toBeUndefined();

  frames.follow(identity, createSession());
  open('new');
  frames.park('new');
  const { frame } = frames.get('new')!;
  save();
  await expect.poll(() => released).toEqual(['old']);
  // Whatever else would follow the end of the old view has happened by then.
  await new Promise(setImmediate);
  expect(released).toEqual(['old']);
  expect(frame.isConnected).toBe(true);
});
