import { Socket } from 'node:net';
import { longestTimerMs } from '#shared/async/deadline.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { FramePeer } from '../../confined-worker/frames.ts';
import type { WorkbenchOffer, WorkbenchRequests } from './protocol.ts';
import {
  AbortControllerRegistry,
  createToolContextBridge,
  forwardRuntimeLog,
  type HostBridge,
} from './tool-calls.ts';

/**
 * Runs inside a confined worker: loads the code of a workbench package, and calls what it registers. The main process
 * trusts nothing here, because that code can change it.
 */

type ToolContext = ReturnType<typeof createToolContextBridge>;
type Offered<Item, Own> = Item & Own;

type RegisteredTool = Offered<
  WorkbenchOffer['tools'][number],
  { run: (input: Record<string, unknown>, context: ToolContext) => unknown }
>;
type RegisteredResource = Offered<
  WorkbenchOffer['resources'][number],
  { read?: () => string | Promise<string> }
>;
type MessageHandler = (message: WorkbenchRequests['views.message']) => unknown;

interface HookEntry {
  matcher?: string;
  timeout?: number;
  hooks: ((
    input: unknown,
    toolUseId: string | undefined,
    options: {
      signal: AbortSignal;
      createToolConfirmationContext: (toolName: string, toolInput: unknown) => ToolContext;
    },
  ) => unknown)[];
}

interface StoredRecord {
  value: unknown;
  revision: number;
}

const [, , modulePath = '', exportName = 'workbench', memoryWarningMb = '512'] = process.argv;
const calls = new AbortControllerRegistry();
const tools = new Map<string, RegisteredTool>();
const resources = new Map<string, RegisteredResource>();
const hooks: (HookEntry & { event: string })[] = [];
const origins = new Set<string>();
let handleMessage: MessageHandler | undefined;

const handlers: {
  [Method in keyof WorkbenchRequests]: (params: WorkbenchRequests[Method]) => unknown;
} = {
  'runtime.ensure': ensureRuntime,
  'runtime.teardown': async () => (await findRuntime()).teardown?.(),
  'tools.call': callTool,
  'resources.read': ({ uri }) => resources.get(uri)?.read?.() ?? null,
  'hooks.run': runHook,
  'views.message': (message) => handleMessage?.(message),
  'calls.cancel': ({ callId, reason }) => calls.abort(callId, reason),
};

const peer = new FramePeer(new Socket({ fd: 3 }), {
  answer(method, params) {
    if (method === 'ping') return null;
    if (!Object.hasOwn(handlers, method)) throw new Error(`Unknown request: ${method}`);
    return handlers[method as 'tools.call'](params as WorkbenchRequests['tools.call']);
  },
  isTrusted: true,
  onBroken: () => process.exit(1),
});

const bridge: HostBridge = {
  notify: (method, params) => peer.notify(method, params),
  // The main process keeps the deadline. The user may take long to answer.
  request: (method, params) => peer.call(method, params, longestTimerMs),
};

/** What `ensureRuntime` of a package gets. `docs/workbenches.md` describes it for authors. */
const host = {
  registerTool: (tool: RegisteredTool) => void tools.set(tool.name, tool),
  registerResource: (resource: RegisteredResource) => void resources.set(resource.uri, resource),
  registerAppMessageHandler: (handler: MessageHandler) => void (handleMessage = handler),
  registerSdkHook: (event: string, entry: HookEntry) => void hooks.push({ ...entry, event }),
  registerIframeOrigin: (origin: string) => void origins.add(origin),
  data: {
    read: async (key: string) => (await readRecord(key)).value ?? undefined,
    async update(key: string, change: (value: unknown) => unknown): Promise<unknown> {
      for (;;) {
        const { value, revision } = await readRecord(key);
        const next = change(value ?? undefined);
        try {
          await bridge.request('data.write', { key, value: next, expectedRevision: revision });
          return next;
        } catch (error) {
          // Another call has changed the record in the meantime.
          if (errorCode(error) !== 'REVISION_CONFLICT') throw error;
        }
      }
    },
  },
  fetchOpenApi: (path: string, options: Record<string, unknown> = {}) =>
    bridge.request('organization.fetch', { ...options, path }),
  fetch: (url: string, options: Record<string, unknown> = {}) =>
    bridge.request('network.fetch', { ...options, url }),
  /** Runs a script in the frames that show a registered site in the package's own pages. */
  executeInIframeByOrigin: (origin: string, code: string) =>
    bridge.request('frames.execute', { origin, code }),
  listInjectableOrigins: () => bridge.request('frames.list', null),
  logger: forwardRuntimeLog(bridge.notify),
};

const loaded = import(modulePath) as Promise<Record<string, unknown>>;
// The request that starts the runtime reports the failure.
loaded.catch(() => {});

interface PackageRuntime {
  ensureRuntime: (services: typeof host) => unknown;
  teardown?: () => unknown;
}

async function findRuntime(): Promise<PackageRuntime> {
  const runtime = (await loaded)[exportName];
  if (isRecord(runtime) && typeof runtime.ensureRuntime === 'function') {
    return runtime as unknown as PackageRuntime;
  }
  throw new Error(`VadaVor bundle does not export ${exportName}.ensureRuntime`);
}

async function ensureRuntime(): Promise<WorkbenchOffer> {
  await (await findRuntime()).ensureRuntime(host);
  return {
    tools: [...tools.values()].map(({ run: _run, ...tool }) => tool),
    resources: [...resources.values()].map(({ read: _read, ...resource }) => resource),
    hooks: hooks.map(({ hooks: callbacks, ...hook }) => {
      return { ...hook, callbackCount: callbacks.length };
    }),
    origins: [...origins],
    takesMessages: handleMessage !== undefined,
  };
}

async function readRecord(key: string): Promise<StoredRecord> {
  return (await bridge.request('data.read', { key })) as StoredRecord;
}

async function callTool(call: WorkbenchRequests['tools.call']): Promise<unknown> {
  const tool = tools.get(call.name);
  if (!tool) throw new Error(`The workbench has no tool "${call.name}"`);
  return runCall(call.callId, async (signal) =>
    toToolResult(await tool.run(call.input, createToolContextBridge(call, bridge, signal))),
  );
}

function runHook({
  callId,
  hook,
  callback,
  input,
  ...call
}: WorkbenchRequests['hooks.run']): unknown {
  const run = hooks[hook]?.hooks[callback];
  if (!run) throw new Error('The workbench has no such hook');
  return runCall(callId, (signal) =>
    run(input, call.toolUseId, {
      signal,
      createToolConfirmationContext: (_toolName, toolInput) =>
        createToolContextBridge({ ...call, callId, input: toolInput }, bridge, signal),
    }),
  );
}

async function runCall(callId: string, work: (signal: AbortSignal) => unknown): Promise<unknown> {
  const signal = calls.begin(callId);
  try {
    return await work(signal);
  } finally {
    calls.release(callId, signal);
    warnAboutMemory();
  }
}

let hasWarned = false;

/** Says once in the log that the package needs more memory than it should. Far beyond that, its process ends. */
function warnAboutMemory(): void {
  const usedMb = Math.round(process.memoryUsage.rss() / 1024 / 1024);
  if (hasWarned || usedMb <= Number(memoryWarningMb)) return;
  hasWarned = true;
  host.logger.warn('The workbench uses much memory', { usedMb });
}

/** A tool may return a text, any JSON value or a complete MCP result. */
function toToolResult(value: unknown): unknown {
  if (isRecord(value) && Array.isArray(value.content)) return value;
  const text = typeof value === 'string' ? value : JSON.stringify(value ?? null);
  return {
    content: [{ type: 'text', text }],
    ...(isRecord(value) && { structuredContent: value }),
  };
}
