import { toBlocks } from '#platform/agent-sdk/model/request.ts';
import type { ContentBlock, ToolResultBlock, ToolUseBlock } from '#shared/model-api/messages.ts';
import { type EngineContentBlock, projectEngineContentText } from '../events/engine-content.ts';
import {
  type EngineEvent,
  engineEvent,
  type EngineEventScope,
  type ScopedEngineEvent,
} from '../events/engine-event.ts';
import { fieldsOf, textOf, withoutUndefined } from '../events/wire-values.ts';
import { taskMetadata, toZezeziziChildRun } from './sdk-readers.ts';

interface TaskRun {
  childRunId: string;
  toolCallId?: string;
}

const taskStatuses = new Map<unknown, EngineEvent<'ChildRunCompleted'>['status']>([
  ['completed', 'completed'],
  ['failed', 'failed'],
  ['stopped', 'cancelled'],
]);

/** Tracks the tool calls of a turn, and the sub-agents and background tasks that they start. */
export class SdkToolCalls {
  /** The scope is dropped when the call ends. */
  readonly #startedTools = new Map<string, EngineEventScope | undefined>();
  readonly #childRuns = new Map<
    string,
    { name: string; depth: number; parentChildRunId?: string }
  >();
  readonly #taskRuns = new Map<string, TaskRun>();

  scopeOfChildRun(childRunId: string): EngineEventScope {
    const { name: agentName, depth = 1, parentChildRunId } = this.#childRuns.get(childRunId) ?? {};
    const known = withoutUndefined({ parentChildRunId, agentName });
    return { kind: 'child-run', childRunId, parentToolCallId: childRunId, ...known, depth };
  }

  start({ id, name, input }: ToolUseBlock, scope: EngineEventScope): EngineEvent[] {
    if (this.#startedTools.get(id)) return [];
    this.#startedTools.set(id, scope);
    const started = engineEvent('ToolCallStart', { toolCallId: id, toolName: name, input });
    const childRun = toZezeziziChildRun(name, input);
    if (!childRun) return [started];
    const { depth, ...descriptor } = childRun;
    const parent = scope.kind === 'child-run' ? scope : undefined;
    this.#childRuns.set(id, {
      name: descriptor.name,
      depth: depth + (parent?.depth ?? 0),
      parentChildRunId: parent?.childRunId,
    });
    return [
      started,
      engineEvent('ChildRunStarted', { ...descriptor, childRunId: id, parentToolCallId: id }),
    ];
  }

  end(result: ToolResultBlock, rawOutput: unknown): EngineEvent[] {
    const { tool_use_id: toolCallId, is_error: isError = false } = result;
    const content = toBlocks(result.content ?? []).flatMap(toEngineContent);
    const ended = engineEvent('ToolCallResult', { toolCallId, content, rawOutput, isError });
    this.#startedTools.set(toolCallId, undefined);
    // A sub-agent in the background outlives its call, and ends with its notification.
    const isInBackground = [...this.#taskRuns.values()].some(
      (task) => task.toolCallId === toolCallId,
    );
    if (isInBackground || !this.#childRuns.delete(toolCallId)) return [ended];
    const text = projectEngineContentText(content);
    const outcome = isError
      ? ({ status: 'failed', errorText: text } as const)
      : ({ status: 'completed', resultText: text } as const);
    return [engineEvent('ChildRunCompleted', { childRunId: toolCallId, ...outcome }), ended];
  }

  /** Ends the calls that have no result, the innermost first. */
  cancelOpen(): ScopedEngineEvent[] {
    return [...this.#startedTools].reverse().flatMap(([toolCallId, scope]) => {
      if (!scope) return [];
      this.#startedTools.set(toolCallId, undefined);
      const childRun = { childRunId: toolCallId, status: 'cancelled' } as const;
      return [
        ...(this.#childRuns.delete(toolCallId) ? [engineEvent('ChildRunCompleted', childRun)] : []),
        engineEvent('ToolCallCancelled', { toolCallId }),
      ].map((event) => ({ event, scope }));
    });
  }

  handleTaskStarted(message: { task_id: string }): EngineEvent[] {
    const task = toTaskRun(message, message.task_id);
    this.#taskRuns.set(message.task_id, task);
    if (this.#childRuns.has(task.childRunId)) return [];
    const { childRunId, toolCallId: parentToolCallId } = task;
    const metadata = taskMetadata(message, message.task_id, 'zezezizi-task-started');
    const descriptor = { childRunId, name: 'Task', launcherKind: 'task', metadata };
    return [engineEvent('ChildRunStarted', withoutUndefined({ ...descriptor, parentToolCallId }))];
  }

  handleTaskNotification(notification: object, rawMessage: unknown): EngineEvent[] {
    const fields = fieldsOf(notification);
    const taskId = textOf(fields.task_id);
    const status = taskStatuses.get(fields.status);
    if (!taskId || !status) {
      return [
        engineEvent('Custom', { name: 'zezezizi_system_task_notification', data: rawMessage }),
      ];
    }
    const { childRunId, toolCallId } = this.#taskRuns.get(taskId) ?? toTaskRun(fields, taskId);
    this.#taskRuns.delete(taskId);
    if (toolCallId) this.#childRuns.delete(toolCallId);
    const summary = textOf(fields.summary);
    return [
      engineEvent('ChildRunCompleted', {
        childRunId,
        status,
        ...(summary && (status === 'failed' ? { errorText: summary } : { resultText: summary })),
        metadata: taskMetadata(fields, taskId, 'zezezizi-task-notification'),
      }),
    ];
  }
}

function toTaskRun(message: object, taskId: string): TaskRun {
  const toolCallId = textOf(fieldsOf(message).tool_use_id);
  return { childRunId: toolCallId ?? taskId, toolCallId };
}

function toEngineContent(block: ContentBlock): EngineContentBlock[] {
  if (block.type === 'text') return [{ type: 'text', text: block.text }];
  if (block.type !== 'image') return [];
  const { source } = block;
  return source.type === 'url'
    ? [{ type: 'resource-link', uri: source.url, name: 'Image' }]
    : [{ type: 'image', mimeType: source.media_type, data: source.data }];
}
