interface VmTaskPort {
  port: number;
  label?: string;
  url?: string;
}

export interface VmTaskRequest {
  action: 'start' | 'status' | 'stop' | 'logs' | 'list';
  socketPath: string;
  traceId?: string;
  cwd?: string;
  sessionId?: string;
  name?: string;
  ports?: readonly VmTaskPort[];
  vmLocalNodeModulesKey?: string;
  command?: string;
  taskId?: string;
  logLines?: number;
}

export function buildVmBackgroundTaskCliArgs(request: VmTaskRequest): string[] {
  const { action, socketPath, traceId } = request;
  const common = ['task', action, '--socket', socketPath, ...option('--trace-id', traceId)];
  return [...common, ...buildActionArgs(request)];
}

function buildActionArgs(request: VmTaskRequest): string[] {
  const { action, ports = [], command } = request;
  const session = option('--session-id', request.sessionId);
  const task = option('--task-id', request.taskId);
  if (action === 'list') return session;
  if (action === 'logs') return [...task, ...option('--lines', request.logLines)];
  if (action !== 'start') return task;
  return [
    ...option('--cwd', request.cwd),
    ...session,
    ...option('--name', request.name),
    ...ports.flatMap(({ port, label }) => option('--port', label ? `${port}:${label}` : port)),
    ...option('--vm-local-node-modules-key', request.vmLocalNodeModulesKey),
    ...(command ? [command] : []),
  ];
}

function option(name: string, value: string | number | undefined): string[] {
  return value === undefined || value === '' ? [] : [name, String(value)];
}
