import { EventEmitter } from 'node:events';
import { watch } from 'node:fs';
import path from 'node:path';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import type { OnSourceEvent, SourceWatcher } from './watch-directories.ts';

interface NativeEvent {
  type: 'create' | 'update' | 'delete';
  path: string;
}

/** Watches a directory and everything below it. Returns the means to stop. */
export type SubscribeNatively = (
  root: string,
  onEvents: (error: unknown, events: readonly NativeEvent[]) => void,
) => Promise<AsyncDispose>;

interface System {
  platform: NodeJS.Platform;
  subscribe: SubscribeNatively;
}

/** On Windows a recursive watch is one native subscription, whatever the number of folders. */
const subscribeNatively: SubscribeNatively = async (root, onEvents) => {
  const watcher = watch(root, { recursive: true, persistent: false }, (kind, name) =>
    onEvents(null, [
      { type: kind === 'change' ? 'update' : 'create', path: path.join(root, name ?? '') },
    ]),
  );
  watcher.on('error', (error) => onEvents(error, []));
  return () => watcher.close();
};

export function watchWindowsNativeSource(
  root: string,
  onEvent: OnSourceEvent,
  { platform, subscribe }: System = {
    platform: process.platform,
    subscribe: subscribeNatively,
  },
): SourceWatcher & { ready: Promise<void> } {
  const events = new EventEmitter<{ error: [unknown] }>();
  let isClosed = false;
  let unsubscribe: AsyncDispose | undefined;
  const stop = async (dispose: AsyncDispose): Promise<void> => {
    try {
      await dispose();
    } catch (error) {
      events.emit('error', error);
    }
  };
  const start = async (): Promise<void> => {
    if (platform !== 'win32') {
      throw new Error('Windows source watching is unavailable on this platform');
    }
    const dispose = await subscribe(root, (error, changes) => {
      if (isClosed) return;
      if (error) events.emit('error', error);
      for (const change of changes) {
        const relativePath = path.relative(root, change.path) || undefined;
        onEvent(change.type === 'update' ? 'change' : 'rename', relativePath);
      }
    });
    if (isClosed) await stop(dispose);
    else unsubscribe = dispose;
  };
  return Object.assign(events, {
    ready: start(),
    close() {
      if (isClosed) return;
      isClosed = true;
      if (unsubscribe) void stop(unsubscribe);
    },
  });
}
