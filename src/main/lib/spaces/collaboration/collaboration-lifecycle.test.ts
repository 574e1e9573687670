import { setImmediate } from 'node:timers/promises';
import { expect, it } from 'vitest';
import type { ShellWindow } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { registerCollaborationLifecycle } from './collaboration-lifecycle.ts';

it("releases everything once, before the service, and leaves a successor's stop operation alone", async () => {
  const events: string[] = [];
  const [changed, closed, opened] = [
    new Emitter<unknown>(),
    new Emitter(),
    new Emitter<ShellWindow>(),
  ];
  const identityRuntime: { stop?: () => Promise<void> } = {};
  const lifecycle = registerCollaborationLifecycle({
    service: {
      reconcile: () => events.push('reconcile'),
      attachWindow: () => () => void events.push('detach'),
      stopIdentityRuntime: async () => {},
      dispose: async () => void events.push('dispose'),
    },
    identityRuntime,
    onIdentityChanged: changed.on,
    onResumed: changed.on,
    onWindowOpened: opened.on,
  });
  opened.emit({ onClosed: closed.on } as ShellWindow);
  changed.emit('resume');
  const successor = async (): Promise<void> => {};
  identityRuntime.stop = successor;
  await Promise.all([lifecycle.dispose(), lifecycle.dispose()]);
  await setImmediate();
  expect(events).toEqual(['detach', 'dispose']);
  expect([changed, closed, opened].some(({ hasListeners }) => hasListeners)).toBe(false);
  expect(identityRuntime.stop).toBe(successor);
});
