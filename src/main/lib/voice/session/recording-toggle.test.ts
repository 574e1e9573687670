import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { testIdentityScope } from '#test/identity.ts';
import { RecordingToggle } from './recording-toggle.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function openWindows() {
  const sent: [number, string][] = [];
  const unloads = new Map<number, () => void>();
  const scope = testIdentityScope();
  let endIdentity = (): void => {};
  let hasGesture = false;
  const windows = [1, 2].map((id) => ({
    isFocused: id === 1,
    onClosed: () => () => {},
    page: {
      id,
      async evaluate(_script: string, { withUserGesture }: { withUserGesture: boolean }) {
        hasGesture = withUserGesture;
        throw new Error('The page has gone');
      },
      // Without a gesture, a page cannot record.
      send: (_channel: string, { source }: { source: string }) =>
        hasGesture && sent.push([id, source]),
      onUnloaded: (listener: () => void) => {
        unloads.set(id, listener);
        return () => unloads.delete(id);
      },
    },
  }));
  const toggle = new RecordingToggle({
    getVoiceWindows: () => windows as never,
    captureScope: () => scope,
    isScopeCurrent: ({ activationId }) => activationId === scope.activationId,
    bindToIdentity: (_scope, onEnded) => {
      endIdentity = onEnded;
      return () => {};
    },
  });
  const report = (id: number, isRecording: boolean, from: LocalIdentityScope = scope): void =>
    toggle.noteRecordingState(id, isRecording, from);
  return { toggle, sent, unloads, report, endIdentity: () => endIdentity() };
}

test('asks the focused window once until it answers, and always the one that records', async () => {
  const { toggle, sent, report } = openWindows();
  for (const source of ['a', 'b']) await toggle.toggleVoiceRecording(source);
  expect(sent).toEqual([[1, 'a']]);
  vi.advanceTimersByTime(5000);
  await toggle.toggleVoiceRecording('c');
  report(1, false);
  await toggle.toggleVoiceRecording('d');
  report(2, true);
  report(3, true);
  for (const source of ['e', 'f']) await toggle.toggleVoiceRecording(source);
  expect(sent.slice(1)).toEqual([
    [1, 'c'],
    [1, 'd'],
    [2, 'e'],
    [2, 'f'],
  ]);
});

test('forgets a recording whose page or identity has gone', async () => {
  const { toggle, sent, report, unloads, endIdentity } = openWindows();
  report(2, true, testIdentityScope('somebody else'));
  for (const end of [() => unloads.get(2)?.(), endIdentity]) {
    report(2, true);
    end();
    expect(unloads.size).toBe(0);
    await toggle.toggleVoiceRecording('key');
    report(1, false);
  }
  expect(sent).toEqual([
    [1, 'key'],
    [1, 'key'],
  ]);
});
