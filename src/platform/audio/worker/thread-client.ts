import { Worker } from 'node:worker_threads';
import type { AudioWorkerPort } from '../types.ts';
import { AudioWorkerClient } from './client.ts';

type Listener = Parameters<AudioWorkerPort['addEventListener']>[1];

/** Starts `thread-worker.ts`, as it was built, in a thread of this process. */
export function createThreadAudioWorker(script: string | URL, timeoutMs = 5000): AudioWorkerClient {
  const thread = new Worker(script);
  const listeners = { message: new Set<Listener>(), error: new Set<Listener>() };
  const emit = (type: 'message' | 'error', data: unknown): void => {
    for (const listener of listeners[type]) listener({ data });
  };
  thread.on('message', (data) => emit('message', data));
  thread.on('error', (error) => emit('error', error));
  thread.on('exit', (code) => emit('error', code));
  try {
    return new AudioWorkerClient(
      {
        postMessage: (message) => thread.postMessage(message),
        terminate: () => thread.terminate(),
        addEventListener: (type, listener) => listeners[type].add(listener),
        removeEventListener: (type, listener) => listeners[type].delete(listener),
      },
      timeoutMs,
    );
  } catch (error) {
    void thread.terminate();
    throw error;
  }
}
