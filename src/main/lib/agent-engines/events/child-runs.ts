import * as z from 'zod';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { parseJson } from '#shared/json.ts';
import type { EngineMetadata } from './engine-content.ts';
import {
  type ChildRunDescriptor,
  type ChildRunScope,
  type EngineEventScope,
  ROOT_ENGINE_EVENT_SCOPE,
} from './engine-event.ts';
import { engineToolExecutionId, readAcpToolCallScope } from './tool-call-scope.ts';
import {
  fieldsOf,
  filledText,
  hostMetadataOf,
  lenient,
  textOf,
  withoutUndefined,
} from './wire-values.ts';

interface ChildRunToolCall {
  toolName: string;
  toolCallId: string;
  input: unknown;
  metadata?: EngineMetadata;
}

/** Recognises an engine's sub-agents. */
export interface ChildRunStrategy {
  resolveScope(metadata: EngineMetadata | undefined): EngineEventScope;
  resolveChildRun(toolCall: ChildRunToolCall): ChildRunDescriptor | undefined;
}

export function childRunDescriptorFromTool(request: {
  toolCall: ChildRunToolCall;
  defaultName: string;
  launcherKind: string;
  source: string;
}): ChildRunDescriptor {
  const { toolCall, defaultName, launcherKind, source } = request;
  const input = fieldsOf(toolCall.input);
  const subagentType = textOf(input.subagent_type) ?? textOf(input.subagentType);
  const unlessBlank = (value: unknown) => (textOf(value)?.trim() ? textOf(value) : undefined);
  return withoutUndefined({
    childRunId: toolCall.toolCallId,
    name: subagentType ?? textOf(input.agent) ?? textOf(input.name) ?? defaultName,
    launcherKind,
    subagentType,
    prompt: unlessBlank(input.prompt),
    description: unlessBlank(input.description),
    metadata: { ...toolCall.metadata, source },
  });
}

const childRunSchema = z.object({
  childRunId: filledText,
  parentToolCallId: filledText,
  parentChildRunId: lenient(filledText),
  childHarnessSessionId: lenient(filledText),
  agentName: lenient(filledText),
  depth: lenient(z.int().min(1)),
});

/** Returns the sub-agent that an update names in its metadata. */
export function resolveNamespacedChildRunScope(metadata: unknown): ChildRunScope | undefined {
  const { childRun } = hostMetadataOf(metadata);
  const fields = childRun ? childRunSchema.safeParse(childRun).data : undefined;
  if (!fields) return undefined;
  const depth = fields.depth ?? (fields.parentChildRunId ? 2 : 1);
  return withoutUndefined({ kind: 'child-run', ...fields, depth });
}

/** Says, for each aspect of sub-agents, whether the engine reports it or the host derives it. */
export type ChildRunCapabilities = Record<
  'lifecycle' | 'activity' | 'nesting',
  'native' | 'host-derived' | 'unsupported'
>;

export function resolveNamespacedChildRunCapabilities(
  metadata: unknown,
  defaults: ChildRunCapabilities,
): ChildRunCapabilities {
  const declared = fieldsOf(fieldsOf(hostMetadataOf(metadata).capabilities).childRunEvents);
  if (declared.version !== 1) return defaults;
  return {
    lifecycle: declared.lifecycle === true ? 'native' : defaults.lifecycle,
    activity: declared.activity === 'stream' ? 'native' : defaults.activity,
    nesting: declared.nested === true ? 'native' : defaults.nesting,
  };
}

/** Returns a strategy for an engine that starts sub-agents with one of these tools. */
export function createChildRunStrategy(toolNames: string[], source: string): ChildRunStrategy {
  return {
    resolveScope: (metadata) => resolveNamespacedChildRunScope(metadata) ?? ROOT_ENGINE_EVENT_SCOPE,
    resolveChildRun(toolCall) {
      if (!toolNames.includes(toolCall.toolName.trim().toLowerCase())) return undefined;
      const scope = readAcpToolCallScope(toolCall.metadata);
      return {
        ...childRunDescriptorFromTool({
          toolCall,
          defaultName: 'Task',
          launcherKind: 'task',
          source,
        }),
        childRunId: engineToolExecutionId(scope, toolCall.toolCallId),
      };
    },
  };
}

export const OPENCODE_CHILD_RUN_STRATEGY = createChildRunStrategy(['task'], 'opencode-task-tool');

const maxIdLength = 128;

/** Returns true for an id that is short and plain enough to be logged. */
export function isDiagnosticId(value: unknown): value is string {
  return typeof value === 'string' && value.length <= maxIdLength && /^[\w.:-]+$/.test(value);
}

/** Returns a form of the id that is safe to log, if there is one. */
export function diagnosticChildRunId(id: unknown): string | undefined {
  if (typeof id !== 'string') return undefined;
  if (id.startsWith('[')) {
    const ids = id.length <= maxIdLength * 3 + 10 ? parseJson(id) : undefined;
    const isScoped = Array.isArray(ids) && ids.length === 3 && ids.every(isDiagnosticId);
    return isScoped ? `scope:${sha256Hex(JSON.stringify(ids))}` : undefined;
  }
  return isDiagnosticId(id) ? id : undefined;
}
