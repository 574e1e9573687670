import { CodedError, type ErrorDetails } from '#shared/errors.ts';
import type { EngineId } from '../events/engine-session.ts';
import {
  ENGINE_SAFETY_CAPABILITIES,
  type NativeToolPolicyInput,
  projectEngineNativeToolPolicy,
} from './native-tool-policy.ts';

export type ExecutionEnvironment = 'local' | 'vm' | 'vzx';

export type HarnessSafetyAdmissionCode =
  | 'HOST_TOOL_LIFECYCLE_CAPABILITY_MISSING'
  | 'HARNESS_SUB_AGENT_PROJECTION_UNSUPPORTED'
  | 'HARNESS_NATIVE_SHELL_SCHEMA_REMOVAL_UNSUPPORTED'
  | 'HARNESS_NATIVE_SHELL_CALL_DENY_UNSUPPORTED'
  | 'SAFETY_POLICY_PROJECTION_FAILED';

/** Reports that an engine cannot honour something that the turn's safety rests on. */
export class HarnessSafetyAdmissionError extends CodedError {
  constructor(code: HarnessSafetyAdmissionCode, message: string, details: ErrorDetails) {
    super(code, { message, details });
  }
}

type Blocker =
  | { kind: 'tool-budget' }
  | { kind: 'profile-hooks' | 'workbench-hooks'; eventNames: readonly string[] }
  | { kind: 'host-tool-hooks'; hookIds: readonly string[] }
  | { kind: 'disallowed-tools'; engine: EngineId; toolNames: readonly string[] }
  | { kind: 'sub-agents'; agentNames: readonly string[] };

export interface BlockerInput extends Pick<NativeToolPolicyInput, 'engine' | 'interactionMode'> {
  requiredProfileHookEvents: readonly string[];
  implementedProfileHookEvents: readonly string[];
  unsupportedWorkbenchHookEvents?: readonly string[];
  disallowedTools: readonly string[];
  currentMcpToolNames?: readonly string[];
  deniedMcpToolNames?: readonly string[];
  additionalSubAgents: readonly string[];
  /** Hooks that must see every tool call. */
  hostToolHookIds?: readonly string[];
  /** True if the turn may make only a fixed number of tool calls. */
  hasToolBudget?: boolean;
}

/** Returns the environment. Throws `HarnessSafetyAdmissionError` if the engine cannot work in it. */
export function requireEngineExecutionEnvironment(
  environment: string | undefined,
  engine: EngineId | undefined,
): ExecutionEnvironment {
  if (environment === 'local' || environment === 'vm') return environment;
  if (environment === 'vzx' && engine && ENGINE_SAFETY_CAPABILITIES[engine].vzxAccess) {
    return environment;
  }
  throw new HarnessSafetyAdmissionError(
    'SAFETY_POLICY_PROJECTION_FAILED',
    'The selected CLI harness does not provide the required execution-environment policy.',
    { executionEnvironment: environment ?? 'missing', engine: engine ?? 'missing' },
  );
}

/** Lists what keeps a turn from running on the engine. An empty list means that it is compatible. */
export function resolveEngineExecutionCompatibilityBlockers(input: BlockerInput): Blocker[] {
  const { engine, interactionMode, currentMcpToolNames = [], deniedMcpToolNames = [] } = input;
  const { unsupportedToolNames } = projectEngineNativeToolPolicy({
    engine,
    interactionMode,
    deniedToolNames: input.disallowedTools,
    currentMcpToolNames: [...currentMcpToolNames, ...deniedMcpToolNames],
  });
  // The host sees every call only if the engine keeps no tools of its own.
  const seesEveryCall = '*' in ENGINE_SAFETY_CAPABILITIES[engine].nativeDenyNames;
  const missingEvents = input.requiredProfileHookEvents.filter(
    (event) => !input.implementedProfileHookEvents.includes(event),
  );
  const blockers: Blocker[] = [
    { kind: 'profile-hooks', eventNames: missingEvents },
    { kind: 'host-tool-hooks', hookIds: seesEveryCall ? [] : (input.hostToolHookIds ?? []) },
    { kind: 'workbench-hooks', eventNames: input.unsupportedWorkbenchHookEvents ?? [] },
    { kind: 'disallowed-tools', engine, toolNames: unsupportedToolNames },
    { kind: 'sub-agents', agentNames: input.additionalSubAgents },
  ];
  const found = blockers.filter((blocker) => namesOf(blocker).length > 0);
  return input.hasToolBudget && !seesEveryCall ? [{ kind: 'tool-budget' }, ...found] : found;
}

export function resolveSafetyAdmissionCode(
  { engine }: Pick<BlockerInput, 'engine'>,
  blockers: readonly Blocker[],
): HarnessSafetyAdmissionCode {
  const find = (kind: Blocker['kind']) => blockers.find((blocker) => blocker.kind === kind);
  if (find('host-tool-hooks')) return 'HOST_TOOL_LIFECYCLE_CAPABILITY_MISSING';
  if (find('sub-agents')) return 'HARNESS_SUB_AGENT_PROJECTION_UNSUPPORTED';
  const tools = find('disallowed-tools');
  if (tools && namesOf(tools).includes('Bash')) {
    return ENGINE_SAFETY_CAPABILITIES[engine].nativeShell.schemaRemoval === 'verified'
      ? 'HARNESS_NATIVE_SHELL_CALL_DENY_UNSUPPORTED'
      : 'HARNESS_NATIVE_SHELL_SCHEMA_REMOVAL_UNSUPPORTED';
  }
  if (find('workbench-hooks')) return 'HOST_TOOL_LIFECYCLE_CAPABILITY_MISSING';
  return 'SAFETY_POLICY_PROJECTION_FAILED';
}

export function describeBlocker(blocker: Blocker): string {
  const names = `(${namesOf(blocker).join(', ')})`;
  switch (blocker.kind) {
    case 'tool-budget':
      return 'host tool-call budget';
    case 'profile-hooks':
      return `Profile HTTP hooks ${names}`;
    case 'host-tool-hooks':
      return `host tool hooks ${names}`;
    case 'workbench-hooks':
      return `Workbench hooks ${names}`;
    case 'disallowed-tools':
      return `disallowed tools unsupported by ${blocker.engine} ${names}`;
    case 'sub-agents':
      return `sub-agents ${names}`;
  }
}

/** Throws `HarnessSafetyAdmissionError` unless the engine can run the turn as it is specified. */
export function assertEngineCompatible(input: BlockerInput, environment: string): void {
  const { engine } = input;
  requireEngineExecutionEnvironment(environment, engine);
  const blockers = resolveEngineExecutionCompatibilityBlockers(input);
  if (blockers.length === 0) return;
  const reason = blockers.map(describeBlocker).join('; ');
  const code = resolveSafetyAdmissionCode(input, blockers);
  throw new HarnessSafetyAdmissionError(code, reason, { engine, reason });
}

function namesOf(blocker: Blocker): readonly string[] {
  if ('eventNames' in blocker) return blocker.eventNames;
  if ('hookIds' in blocker) return blocker.hookIds;
  if ('toolNames' in blocker) return blocker.toolNames;
  return 'agentNames' in blocker ? blocker.agentNames : [];
}
