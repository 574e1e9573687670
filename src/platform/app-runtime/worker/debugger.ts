import inspector from 'node:inspector';
import { Socket } from 'node:net';
import { isMainThread, Worker } from 'node:worker_threads';
import { FramePeer } from '../../confined-worker/frames.ts';

/**
 * Runs in a confined worker before the application's code, if that is to be debugged. The debugger has a thread of its
 * own, which goes on while the code waits at a breakpoint.
 */

if (isMainThread) {
  // Otherwise the thread would start another one.
  new Worker(new URL(import.meta.url), { execArgv: [] }).unref();
} else {
  const session = new inspector.Session();
  session.connectToMainThread();
  const tools = new FramePeer(new Socket({ fd: 5 }), {
    isTrusted: true,
    answer: (method, params) =>
      new Promise((resolve, reject) => {
        session.post(method, params as object, (error, result) => {
          // It is a plain object, with the code and message that the protocol has for it.
          if (error) reject(new Error(error.message));
          else resolve(result);
        });
      }),
  });
  session.on('inspectorNotification', ({ method, params }: { method: string; params?: unknown }) =>
    tools.notify(method, params),
  );
}
