import * as z from 'zod';
import type { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { cutText } from '#shared/cut-text.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { readRequest, untilAnswerIsDue } from '../agents/capability-requests.ts';
import type { InstalledApp } from '../host/installed-app.ts';
import type { AppCapability } from '../host/runtime-source.ts';
import { interruptUser } from '../views/operations/app-dialogs.ts';
import { unknownOperation } from './worker-capabilities.ts';

const maxActivitiesOfApp = 50;
const maxPreviewLength = 2000;

/** A task that was started from an application, as the application may see it. */
export interface AppActivity {
  readonly activityId: string;
  readonly state: 'running' | 'completed' | 'failed' | 'cancelled';
  readonly startedAt: number;
  /** Absent if the user has written the task, because the application need not know what about. */
  readonly prompt?: string;
  /** What the agent has said last. */
  readonly preview?: string;
}

export interface ActivityRequest {
  readonly prompt: string;
  /** A repeated request with the same id counts once. */
  readonly clientRequestId: string;
  readonly attachments?: readonly UserMessagePart[];
}

interface StartedTask {
  readonly chatId: string;
  readonly subChatId: string;
}

interface Deps {
  /** `app` is unset if the user has written the task. */
  readonly startTask: (request: ActivityRequest, app?: InstalledApp) => Promise<StartedTask>;
  readonly stopTask: (subChatId: string) => Promise<unknown>;
  readonly openTask: (task: StartedTask) => Promise<unknown>;
  /** Asks the user whether the application may give the agent a task. */
  readonly confirmTask: (app: InstalledApp, prompt: string) => Promise<boolean>;
  readonly turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
}

interface Entry {
  readonly installationId: string;
  readonly task: StartedTask;
  activity: AppActivity;
}

const submissionSchema = z.strictObject({
  // The user reads all of it before the agent does.
  prompt: z.string().trim().min(1).max(2000),
  clientRequestId: z.string().min(1).max(128),
});
const activitySchema = z.strictObject({ activityId: z.string() });
const watchSchema = z.strictObject({
  previews: z.boolean().default(false),
  version: z.string().optional(),
});

/** Knows the tasks of the user's agent that were started from applications. Each application sees its own. */
export class AgentActivityTaskService {
  readonly #deps: Deps;
  readonly #entries = new Map<string, Entry>();
  readonly #changed = new Emitter();
  /** How turns have ended whose tasks are just being started. */
  readonly #early = new Map<string, AgentTurnEvent>();
  #starting = 0;
  #stopFollowing: Dispose | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Starts a task that the user has written in a window of the application. */
  async submitForUser(installationId: string, request: ActivityRequest): Promise<void> {
    await this.#start(installationId, request, {});
  }

  readonly serve: AppCapability = async (app, operation, payload, context) => {
    context.signal.throwIfAborted();
    switch (operation) {
      case 'submit': {
        const request = readRequest(submissionSchema, payload);
        const { prompt } = request;
        const isKnown = this.#entries.has(toActivityId(app.installationId, request));
        if (!isKnown && !(await this.#deps.confirmTask(app, prompt))) {
          throw new AgentCapabilityError('PERMISSION_DENIED', 'The user has refused the task');
        }
        // The user may have taken longer than the application waits. It gets the activity when it asks again.
        return { activityId: await this.#start(app.installationId, request, { prompt }, app) };
      }
      case 'stop':
        await this.#deps.stopTask(this.#require(app, payload).task.subChatId);
        return null;
      case 'open': {
        const { task } = this.#require(app, payload);
        await interruptUser(app.appId, () => this.#deps.openTask(task));
        return null;
      }
      case 'dismiss':
        this.#entries.delete(this.#require(app, payload).activity.activityId);
        this.#changed.emit();
        return null;
      case 'watch': {
        const { previews, version } = readRequest(watchSchema, payload);
        return this.#watch(app, { previews, version }, untilAnswerIsDue(context));
      }
      default:
        throw unknownOperation(`activities.${operation}`);
    }
  };

  /** Returns the activities as soon as they differ from the version, or when the signal fires. */
  async #watch(
    app: InstalledApp,
    { previews, version }: { readonly previews: boolean; readonly version?: string },
    signal: AbortSignal,
  ): Promise<{ readonly version: string; readonly activities: readonly AppActivity[] }> {
    const read = () => {
      const activities = this.#list(app.installationId, previews);
      return { version: canonicalJsonDigest(activities), activities };
    };
    const first = read();
    if (first.version !== version) return first;
    for await (const _change of eventStream(this.#changed.on, signal)) {
      const next = read();
      if (next.version !== version) return next;
    }
    return first;
  }

  #list(installationId: string, previews: boolean): readonly AppActivity[] {
    return [...this.#entries.values()]
      .filter((entry) => entry.installationId === installationId)
      .map(({ activity: { preview, ...activity } }) => ({
        ...activity,
        ...(previews && activity.prompt !== undefined && preview !== undefined && { preview }),
      }));
  }

  async #start(
    installationId: string,
    request: ActivityRequest,
    shown: Pick<AppActivity, 'prompt'>,
    app?: InstalledApp,
  ): Promise<string> {
    const activityId = toActivityId(installationId, request);
    if (this.#entries.has(activityId)) return activityId;
    this.#stopFollowing ??= this.#deps.turnEvents.subscribe(this.#follow, { userMessages: false });
    this.#starting += 1;
    try {
      // The id of the application's request could be that of a message of the user.
      const task = await this.#deps.startTask({ ...request, clientRequestId: activityId }, app);
      const activity = { activityId, state: 'running', startedAt: Date.now(), ...shown } as const;
      const entry: Entry = { installationId, task, activity };
      this.#entries.set(activityId, entry);
      const ended = this.#early.get(task.subChatId);
      if (ended) entry.activity = advance(activity, ended);
    } finally {
      this.#starting -= 1;
      if (this.#starting === 0) this.#early.clear();
    }
    const own = [...this.#entries].filter(([, entry]) => entry.installationId === installationId);
    if (own.length > maxActivitiesOfApp) this.#entries.delete(own[0]![0]);
    this.#changed.emit();
    return activityId;
  }

  readonly #follow = (subChatId: string, event: AgentTurnEvent): void => {
    if (event.type === 'assistant.delta') return;
    if (this.#starting > 0 && event.type.startsWith('turn.')) this.#early.set(subChatId, event);
    for (const entry of this.#entries.values()) {
      if (entry.task.subChatId !== subChatId) continue;
      const next = advance(entry.activity, event);
      if (next === entry.activity) continue;
      entry.activity = next;
      this.#changed.emit();
    }
  };

  #require({ installationId }: InstalledApp, payload: unknown): Entry {
    const entry = this.#entries.get(readRequest(activitySchema, payload).activityId);
    if (entry?.installationId === installationId) return entry;
    throw new AgentCapabilityError('TASK_NOT_FOUND', 'The application has no such activity');
  }

  dispose(): void {
    this.#stopFollowing?.();
    this.#entries.clear();
  }
}

function toActivityId(installationId: string, { clientRequestId }: ActivityRequest): string {
  return canonicalJsonDigest([installationId, clientRequestId]);
}

const states: Partial<Record<AgentTurnEvent['type'], AppActivity['state']>> = {
  'turn.started': 'running',
  'turn.completed': 'completed',
  'turn.failed': 'failed',
  'turn.cancelled': 'cancelled',
};

function advance(activity: AppActivity, event: AgentTurnEvent): AppActivity {
  const state = states[event.type];
  const next = state ? { ...activity, state } : activity;
  if (event.type === 'turn.completed') {
    return { ...next, preview: cutText(event.finalText, maxPreviewLength) };
  }
  if (event.type === 'assistant.segment-finalized') {
    return { ...next, preview: cutText(event.segment.text, maxPreviewLength) };
  }
  return next;
}
