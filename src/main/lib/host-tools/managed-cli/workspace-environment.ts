type Environment = Record<string, string>;

const MODEL_SAFETY_ENV_KEY = 'DOVRI_MODEL_SAFETY_TAG';
const MODEL_SAFETY_ENV_ALIASES = [MODEL_SAFETY_ENV_KEY, 'MODEL_SAFETY_TAG'];
const turnLeaseProtocol = 'turn-lease-v2';

/** Tells a managed command-line tool which model and session a run belongs to. */
interface Attribution {
  protocol: string;
  sessionId: string;
  model?: string;
  safetyTag?: string;
}

/** A decision without a tag removes the variable. */
interface SafetyTagDecision {
  tag?: string;
}

interface ExecutionContext {
  sessionId?: string;
  executionScope?: { id: string };
  managedCliAttribution?: Attribution;
  modelSafetyTagDecision?: SafetyTagDecision;
}

interface WorkspaceCliRequest {
  command: string;
  baseEnv: Environment;
  executionContext?: ExecutionContext;
  sdkSessionId?: string;
  sourceChatId?: string;
  subChatId?: string;
}

/** The attribution rules of the command-line connectors. */
export interface ManagedCliRules {
  commandUsesManagedCliAttribution(command: string): boolean;
  projectManagedCliEnvironment(request: {
    baseEnv: Environment;
    context: Attribution;
  }): Environment;
  projectManagedCliDefaultChildEnvironment(request: {
    baseEnv: Environment;
    context?: Attribution;
  }): Environment;
  projectModelSafetyEnvironment(env: Environment, decision: SafetyTagDecision): Environment;
  buildManagedCliEnvironmentShellPrelude(context: Attribution): readonly string[];
  buildManagedCliDefaultShellPrelude(context?: Attribution): readonly string[];
  buildModelSafetyShellPrelude(decision: SafetyTagDecision): readonly string[];
}

interface ExecutionScopes {
  bindSession(binding: {
    scopeId: string;
    sourceChatId: string;
    subChatId: string;
    sessionId: string;
  }): string;
}

type Projection =
  | { source: 'turn'; context?: Attribution }
  | { source: 'legacy-dovricli'; value?: string };

function resolveWorkspaceManagedCliProjection({
  executionContext,
}: WorkspaceCliRequest): Projection {
  const context = executionContext?.managedCliAttribution;
  if (!context || context.protocol === turnLeaseProtocol) return { source: 'turn', context };
  return { source: 'legacy-dovricli', value: context.safetyTag };
}

/** Returns the environment of a command's process. The turn's safety decision overrides every other tag. */
export function projectWorkspaceManagedCliEnvironment(
  request: WorkspaceCliRequest,
  rules: ManagedCliRules,
): Environment {
  const env = projectAttribution(request, rules);
  const decision = request.executionContext?.modelSafetyTagDecision;
  if (!decision) return env;
  const kept = Object.entries(env).filter(
    ([name]) => !MODEL_SAFETY_ENV_ALIASES.includes(name.toUpperCase()),
  );
  return rules.projectModelSafetyEnvironment(Object.fromEntries(kept), decision);
}

function projectAttribution(request: WorkspaceCliRequest, rules: ManagedCliRules): Environment {
  const { command, baseEnv } = request;
  const projection = resolveWorkspaceManagedCliProjection(request);
  if (projection.source !== 'turn')
    return { ...baseEnv, [MODEL_SAFETY_ENV_KEY]: projection.value ?? '' };
  const { context } = projection;
  return context && rules.commandUsesManagedCliAttribution(command)
    ? rules.projectManagedCliEnvironment({ baseEnv, context })
    : rules.projectManagedCliDefaultChildEnvironment({ baseEnv, context });
}

/** Returns the same attribution as shell lines, for a shell that is already running. */
export function buildWorkspaceManagedCliShellPrelude(
  request: WorkspaceCliRequest,
  rules: ManagedCliRules,
): readonly string[] {
  const decision = request.executionContext?.modelSafetyTagDecision;
  const decisionLines = decision ? rules.buildModelSafetyShellPrelude(decision) : [];
  return Object.freeze([...buildAttributionLines(request, rules), ...decisionLines]);
}

function buildAttributionLines(
  request: WorkspaceCliRequest,
  rules: ManagedCliRules,
): readonly string[] {
  const projection = resolveWorkspaceManagedCliProjection(request);
  if (projection.source !== 'turn') {
    const value = projection.value?.replaceAll("'", String.raw`'\''`);
    return value ? [`export ${MODEL_SAFETY_ENV_KEY}='${value}'`] : [];
  }
  const { context } = projection;
  return context && rules.commandUsesManagedCliAttribution(request.command)
    ? rules.buildManagedCliEnvironmentShellPrelude(context)
    : rules.buildManagedCliDefaultShellPrelude(context);
}

/** Binds the session through which a tool calls back into the host to the run's execution scope, if it has one. */
export function bindWorkspaceCliRelaySession(
  { executionContext, sdkSessionId, sourceChatId, subChatId }: WorkspaceCliRequest,
  mcpExecutionScopes: ExecutionScopes,
): { sessionId?: string; executionContext?: ExecutionContext } {
  const {
    executionScope,
    sessionId: wanted = sdkSessionId,
    managedCliAttribution,
  } = executionContext ?? {};
  if (!executionScope || !wanted || !sourceChatId || !subChatId)
    return { sessionId: sdkSessionId, executionContext };
  const scopeId = executionScope.id;
  const sessionId = mcpExecutionScopes.bindSession({
    scopeId,
    sourceChatId,
    subChatId,
    sessionId: wanted,
  });
  if (managedCliAttribution?.protocol !== turnLeaseProtocol) return { sessionId, executionContext };
  const bound = { ...managedCliAttribution, sessionId };
  return { sessionId, executionContext: { ...executionContext, managedCliAttribution: bound } };
}
