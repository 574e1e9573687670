import { AsyncLocalStorage } from 'node:async_hooks';
import { Socket } from 'node:net';
import { AppRuntimeError, serializeAppRuntimeError } from '#shared/apps/errors.ts';
import { longestTimerMs } from '#shared/async/deadline.ts';
import { isRecord } from '#shared/json.ts';
import { FramePeer } from '../../confined-worker/frames.ts';
import type { InvocationTarget, Reply } from '../protocol.ts';
import { ServiceMcpServer } from './mcp-server.ts';
import { createSdk } from './sdk.ts';

/**
 * Runs inside a confined worker: loads the application's module, and calls what it exports. Nothing here is trusted by
 * the App Host, because application code can change it.
 */

type Functions = Record<string, (input: unknown, context: InvocationContext) => unknown>;

interface InvocationContext {
  readonly signal: AbortSignal;
  readonly progress: (value: unknown) => void;
  readonly meta: unknown;
  readonly session: unknown;
}

interface Invocation {
  invocationId: string;
  target: InvocationTarget;
  operation: string;
  payload: unknown;
}

const [, , modulePath = '', globalName = 'nuvikwork'] = process.argv;
const running = new Map<string, AbortController>();
const currentInvocation = new AsyncLocalStorage<string>();

const host = new FramePeer(new Socket({ fd: 3 }), {
  answer(method, params) {
    switch (method) {
      case 'ping':
        return loaded.then(() => null);
      case 'invoke':
        return invoke(params as Invocation);
      case 'cancel':
        running.get(String(params))?.abort();
        return null;
      default:
        throw new Error(`Unknown request: ${method}`);
    }
  },
  isTrusted: true,
  onBroken: () => process.exit(1),
});

async function callCapability(
  capability: string,
  operation: string,
  payload: unknown,
): Promise<unknown> {
  const invocationId = currentInvocation.getStore();
  const reply = (await host.call(
    'capability',
    { capability, operation, payload, invocationId },
    // The App Host keeps the deadline.
    longestTimerMs,
  )) as Reply;
  if (reply.ok) return reply.value;
  const { code, message, ...options } = reply.error;
  throw new AppRuntimeError(code, message, options);
}

const mcpServer = new ServiceMcpServer((serverId) =>
  callCapability('mcp', 'register', { serverId }),
);
const sdk = createSdk({
  callCapability,
  log(level, message, fields) {
    const invocationId = currentInvocation.getStore();
    host.notify('log', { level, message, fields, invocationId });
  },
});
Object.defineProperty(globalThis, globalName, { value: sdk.api });

const loaded = import(modulePath) as Promise<Record<string, unknown>>;
// A module that cannot be loaded ends its worker, and the reason is in its error output.
loaded.catch((error: unknown) => {
  console.error(error);
  process.exit(1);
});

async function invoke({ invocationId, target, operation, payload }: Invocation): Promise<Reply> {
  if (operation === 'runtime.data.changed') {
    return { ok: true, value: sdk.dispatchChange(payload as { key: string; value: unknown }) };
  }
  if (operation === 'runtime.settings.changed') {
    return { ok: true, value: sdk.dispatchSettings(payload) };
  }
  if (operation === 'runtime.session.active') {
    return { ok: true, value: sdk.dispatchActiveSession(payload) };
  }
  if (operation === 'runtime.conversation.changed') {
    return { ok: true, value: sdk.dispatchConversation(payload) };
  }
  const controller = new AbortController();
  running.set(invocationId, controller);
  try {
    const application = await loaded;
    if (operation.startsWith('runtime.mcp.')) {
      const answer = (): Promise<unknown> =>
        mcpServer.answer(operation, payload, application.mcpServer);
      return { ok: true, value: await currentInvocation.run(invocationId, answer) };
    }
    const handler = findHandler(application, target, operation, payload);
    const { input, meta = {}, session } = isRecord(payload) ? payload : {};
    const context: InvocationContext = {
      meta,
      session,
      signal: controller.signal,
      progress: (value) => void host.notify('progress', { invocationId, value }),
    };
    const value = await currentInvocation.run(invocationId, () => handler(input, context));
    return { ok: true, value: value ?? null };
  } catch (error) {
    return { ok: false, error: serializeAppRuntimeError(error) };
  } finally {
    running.delete(invocationId);
  }
}

/** "runtime.tool.invoke" and its like name a function of an exported group, a definition call is one itself. */
function findHandler(
  application: Record<string, unknown>,
  { kind }: InvocationTarget,
  operation: string,
  payload: unknown,
): Functions[string] {
  const { name } = isRecord(payload) ? payload : {};
  const groups: Partial<Record<string, unknown>> = {
    'runtime.tool.invoke': application.tools,
    'runtime.command.invoke': application.commands,
    'runtime.open.invoke': application,
    'runtime.view.close': application.viewClose,
    'runtime.agentHook.invoke': application.agentHooks,
  };
  const functions = kind === 'definition' ? application : groups[operation];
  const key = kind === 'definition' ? operation : String(name);
  const handler =
    functions !== null && typeof functions === 'object' && Object.hasOwn(functions, key)
      ? (functions as Functions)[key]
      : undefined;
  if (typeof handler === 'function') return handler;
  throw new AppRuntimeError('TARGET_NOT_FOUND', `The application has no ${operation} "${key}"`);
}
