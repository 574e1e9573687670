import { randomUUID } from 'node:crypto';
import { Socket } from 'node:net';
import { AppRuntimeError, serializeAppRuntimeError } from '#shared/apps/errors.ts';
import { FramePeer } from '../../confined-worker/frames.ts';
import type { CapabilityRequest, HostCommand, HostNotices, Reply } from '../protocol.ts';
import { HostedRuntime, type WorkerPrograms } from './hosted-runtime.ts';

/**
 * The App Host: starts the confined workers of all applications and reads what they send, so that a hostile one floods
 * this process and not the main process.
 */

const hostId = randomUUID();
const runtimes = new Map<string, HostedRuntime>();
let programs: WorkerPrograms | undefined;

const main = new FramePeer(new Socket({ fd: 3 }), {
  isTrusted: true,
  async answer(method, params): Promise<Reply | null> {
    if (method === 'cancel') {
      const { runtimeId, commandId } = params as { runtimeId: string; commandId: string };
      runtimes.get(runtimeId)?.cancel(commandId);
      return null;
    }
    try {
      return { ok: true, value: await run(params as HostCommand) };
    } catch (error) {
      return { ok: false, error: serializeAppRuntimeError(error) };
    }
  },
  onBroken: () => process.exit(1),
});

// Without the main process, nobody needs the workers. They end with this process.
process.stdin.on('close', () => process.exit()).resume();

function notify<Name extends keyof HostNotices>(method: Name, params: HostNotices[Name]): void {
  main.notify(method, params);
}

async function run(command: HostCommand): Promise<unknown> {
  switch (command.kind) {
    case 'host.launch': {
      const { workerEntryPath, bubblewrap } = command;
      programs = { workerEntryPath, bubblewrap };
      return { hostId, hostPid: process.pid };
    }
    case 'host.start': {
      if (!programs) throw new AppRuntimeError('INVALID_MESSAGE', 'The App Host is not launched');
      const { runtimeId, workers } = command;
      const running = runtimes.get(runtimeId);
      if (running) return running.start(workers);
      const runtime = new HostedRuntime(runtimeId, hostId, programs, {
        notify,
        callCapability: (request: CapabilityRequest) =>
          main.call('capability', request, Math.max(1, request.deadlineAt - Date.now()) + 1000),
        onWorkersChanged: () =>
          notify('groups', {
            groups: [...runtimes.values()].flatMap((other) => other.processGroups),
          }),
      });
      runtimes.set(runtimeId, runtime);
      try {
        return await runtime.start(workers);
      } catch (error) {
        await runtime.stop();
        runtimes.delete(runtimeId);
        throw error;
      }
    }
    case 'host.invoke':
      return requireRuntime(command.runtimeId).invoke(command);
    case 'host.refresh':
      return requireRuntime(command.runtimeId).snapshot();
    case 'host.stop': {
      const runtime = runtimes.get(command.runtimeId);
      await runtime?.stop();
      runtimes.delete(command.runtimeId);
      return runtime?.snapshot() ?? null;
    }
    case 'host.debug': {
      const { id: commandId, runtimeId } = command;
      const report = (value: string): void => notify('progress', { commandId, value });
      await requireRuntime(runtimeId).debug(command, report);
      return null;
    }
    case 'host.shutdown':
      await Promise.all([...runtimes.values()].map((runtime) => runtime.stop()));
      // The answer must leave before the process does.
      setTimeout(() => process.exit(), 20);
      return null;
  }
}

function requireRuntime(runtimeId: string): HostedRuntime {
  const runtime = runtimes.get(runtimeId);
  if (runtime) return runtime;
  throw new AppRuntimeError('TARGET_NOT_FOUND', `Runtime ${runtimeId} is unknown`);
}
