import type { Sender } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { CodedError } from '#shared/errors.ts';
import type { BrowserCloudSource } from '#shared/in-app-browser/session-ref.ts';

interface CloudTask {
  scope: CloudScope;
  taskId: string;
}

interface CloudDraft {
  scope: CloudScope;
  draftId: string;
}

/** A captured cloud task or draft. It becomes stale when its window or its source goes. */
interface CapturedSource {
  /** Throws once the source is stale. */
  assertCurrent(): void;
  /** Calls the listener once when the source becomes stale. */
  subscribe(listener: () => void): Dispose;
}

/** The service of cloud tasks, which registers itself when it starts. */
export interface CloudTaskSources {
  captureTaskSource(owner: number, task: CloudTask): CapturedSource & { isActive(): boolean };
  subscribeAgentEvents(
    owner: number,
    task: CloudTask,
    sink: { event: (event: unknown) => void; close: (reason?: unknown) => void },
  ): Dispose;
  /** Reports changes of the messages that a page of the task shows. */
  bindCloudMessages(sender: Sender, task: CloudTask, onChange: () => void): Dispose;
}

/** Knows the drafts of cloud tasks by the window in which they are written. */
export interface CloudDraftSources {
  capture(
    owner: number,
    draft: CloudDraft,
  ): CapturedSource & { /** The sub-chat id that the layout uses. */ subChatId: string };
}

export interface AgentEventSink {
  /** Throws if the sink no longer takes events. */
  assertCurrent(): void;
  event(event: unknown): void;
  error(reason: unknown): void;
}

export interface CloudTaskPageSource extends CapturedSource {
  readonly target: Readonly<{ kind: 'cloud'; cloud: Readonly<CloudTask> }>;
  assertAgentEventsActive(): void;
  subscribeAgentEvents(sink: AgentEventSink): Dispose;
  bindCloudMessages(onChange: () => void): Dispose;
}

export interface CloudDraftPageSource extends CapturedSource {
  readonly target: Readonly<{ kind: 'cloud-draft'; cloudDraft: Readonly<CloudDraft> }>;
  readonly layoutScopeId: string;
}

/** What a page of a cloud task holds of that task. */
export type BrowserTaskSource = CloudTaskPageSource | CloudDraftPageSource;

/** What serves the sources of cloud tasks. Both members appear when that area starts. */
export interface CloudSources {
  tasks?: CloudTaskSources;
  drafts?: CloudDraftSources;
}

/** Captures what a page of the session needs of its cloud task. Throws if there is no such task. */
export function captureBrowserTaskSource(
  from: Sender,
  source: BrowserCloudSource,
  sources: CloudSources,
): BrowserTaskSource {
  if (source.kind !== 'cloud-draft') {
    return captureStandardWebCloudSource(from, source, () => sources.tasks);
  }
  if (!sources.drafts) return refuseChangedSource();
  return captureStandardWebCloudDraftSource(from, source, sources.drafts);
}

export function captureStandardWebCloudSource(
  from: Sender,
  { scope, taskId }: CloudTask,
  getCloudTasks: () => CloudTaskSources | undefined,
): CloudTaskPageSource {
  const tasks = getCloudTasks();
  if (!tasks) return refuseChangedSource();
  const owner = from.page.id;
  const cloud = Object.freeze({ scope: Object.freeze({ ...scope }), taskId });
  const captured = tasks.captureTaskSource(owner, cloud);
  const isAlive = (): boolean => !from.window.isClosed && from.isCurrent;
  const assertCurrent = (): void => {
    if (getCloudTasks() !== tasks || !isAlive()) refuseChangedSource();
    captured.assertCurrent();
  };
  assertCurrent();
  return {
    target: Object.freeze({ kind: 'cloud', cloud }),
    assertCurrent,
    subscribe: (listener) => captured.subscribe(listener),
    assertAgentEventsActive: () => {
      if (!isAlive() || !captured.isActive()) refuseChangedSource();
    },
    subscribeAgentEvents: (sink) => {
      assertCurrent();
      sink.assertCurrent();
      return tasks.subscribeAgentEvents(owner, cloud, {
        event: (event) => sink.event(event),
        close: (reason) => sink.error(reason ?? { code: 'SOURCE_UNAVAILABLE' }),
      });
    },
    bindCloudMessages: (onChange) => {
      assertCurrent();
      return tasks.bindCloudMessages(from, cloud, () => {
        assertCurrent();
        onChange();
      });
    },
  };
}

export function captureStandardWebCloudDraftSource(
  from: Sender,
  { scope, draftId }: CloudDraft,
  drafts: CloudDraftSources,
): CloudDraftPageSource {
  const cloudDraft = Object.freeze({ scope: Object.freeze({ ...scope }), draftId });
  const captured = drafts.capture(from.page.id, cloudDraft);
  const { runtimeId, generation } = scope;
  return {
    target: Object.freeze({ kind: 'cloud-draft', cloudDraft }),
    layoutScopeId: JSON.stringify([
      'cloud-create',
      captured.subChatId,
      runtimeId,
      generation,
      draftId,
    ]),
    assertCurrent: () => captured.assertCurrent(),
    subscribe: (listener) => captured.subscribe(listener),
  };
}

function refuseChangedSource(): never {
  throw new CodedError('BROWSER_SOURCE_CHANGED', { message: 'Standard Web cloud source changed' });
}
