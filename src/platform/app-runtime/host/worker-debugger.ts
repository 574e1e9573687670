import type { WebSocket } from 'ws';
import { longestTimerMs } from '#shared/async/deadline.ts';
import type { ConfinedWorker } from '../../confined-worker/confined-worker.ts';
import { FramePeer } from '../../confined-worker/frames.ts';
import { serveDevTools } from '../../dev-tools/dev-tools-server.ts';

/**
 * Lets developer tools debug a worker until `use` is aborted, which happens when they close. Returns the URL that opens
 * them.
 */
export async function serveWorkerDebugger(
  { debuggerChannel }: ConfinedWorker,
  use: AbortController,
): Promise<string> {
  let tools: WebSocket | undefined;
  const worker = new FramePeer(debuggerChannel!, {
    answer: (method, params) => tools?.send(JSON.stringify({ method, params })),
  });
  return serveDevTools({
    frontEnd: 'js_app',
    signal: use.signal,
    connect(socket) {
      tools = socket;
      // At a breakpoint, a command may wait for as long as the user does.
      return ({ method, params }) => worker.call(method, params, longestTimerMs);
    },
    onLeft: () => use.abort(),
  });
}
