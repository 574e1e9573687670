import { isRecord, readDataEntry } from '#shared/json.ts';
import { type WatchDiagnostic, watchDiagnosticSchema } from '#shared/spaces/watch-diagnostic.ts';
import { CollaborationWatchClient } from './collaboration-watch-client.ts';
import { type CollaborationRouter, createWatchTransport } from './watch-transport.ts';

/** Each open question has a watch of its own, and an assistant can ask about many websites at once. */
const maxWatchers = 500;

/**
 * Creates the watch client of a page. Its resumptions also have the main process reconnect, and its diagnostics go to the log
 * there.
 */
export function createCollaborationWatchRuntime(
  router: CollaborationRouter,
): CollaborationWatchClient {
  let isDisposed = false;
  let isForeground = true;
  /** Changes with each switch between the foreground and the background. */
  let epoch = 0;
  let resuming: { epoch: number } | undefined;
  const client = new CollaborationWatchClient({
    transport: createWatchTransport(router),
    maxWatchers,
    onDiagnostic(event) {
      const safe = isDisposed ? undefined : sanitizeWatchDiagnostic(event);
      if (safe) router.recordClientDiagnostic.mutate(safe).catch(() => {});
    },
  });
  const own = {
    notifyResume: client.notifyResume.bind(client),
    setForeground: client.setForeground.bind(client),
    dispose: client.dispose.bind(client),
  };
  client.notifyResume = () => {
    if (isDisposed || !isForeground || resuming) return;
    const token = { epoch };
    resuming = token;
    try {
      own.notifyResume();
    } catch (error) {
      resuming = undefined;
      throw error;
    }
    const resume = async (): Promise<void> => {
      await Promise.resolve();
      const isWanted = !isDisposed && isForeground && token.epoch === epoch;
      if (isWanted) await router.resume.mutate().catch(() => {});
      if (resuming !== token) return;
      resuming = undefined;
      if (isDisposed || !isForeground) return;
      if (token.epoch === epoch) own.notifyResume();
      else client.notifyResume();
    };
    void resume();
  };
  client.setForeground = (isNowForeground) => {
    if (isDisposed || isNowForeground === isForeground) return;
    isForeground = isNowForeground;
    epoch += 1;
    own.setForeground(isForeground);
  };
  client.dispose = () => {
    if (isDisposed) return;
    isDisposed = true;
    epoch += 1;
    own.dispose();
  };
  return client;
}

/** Returns a plain copy of the event, or undefined unless it has only what a diagnostic may hold. */
export function sanitizeWatchDiagnostic(event: unknown): WatchDiagnostic | undefined {
  try {
    const copy = copyData(event);
    const fields = copyData(copy?.fields);
    return fields && watchDiagnosticSchema.safeParse({ ...copy, fields }).data;
  } catch {
    return undefined;
  }
}

/** Copies the stored values. Returns undefined if a property would run code. */
function copyData(value: unknown): Record<string, unknown> | undefined {
  if (!isRecord(value)) return undefined;
  const entries = Object.keys(value).map((key) => [key, readDataEntry(value, key)] as const);
  if (entries.some(([, entry]) => entry === undefined)) return undefined;
  return Object.fromEntries(entries.map(([key, entry]) => [key, entry!.value]));
}
