import { agentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { cronToolName } from '#main/lib/scheduled-tasks/tool/cron-tool.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import type { Dashboards } from './dashboards.ts';
import {
  type DashboardScheduleSnapshot,
  matchesMutation,
  receipt,
  type ScheduleMutation,
} from './schedule-change.ts';
import { DashboardError } from './storage/errors.ts';
import type { DashboardItem } from './storage/types.ts';

interface Turn {
  /** The calls of the scheduled-task tool that have not ended. */
  calls: Set<string>;
  receipts: Record<string, unknown>[];
  prepared: Map<string, DashboardScheduleSnapshot>;
}

type Agent = Pick<Dashboards, 'repository' | 'service'>;

/**
 * Lets agents connect a dashboard with a scheduled task that they have changed in the same turn. Nothing is believed
 * that neither the other tool's result nor the task itself shows.
 */
export class AgentScheduleChanges {
  readonly #turns = new Map<string, Turn>();

  start(): Dispose {
    return agentTurnEventStream.subscribe((subChatId, event) => this.observe(subChatId, event), {
      userMessages: false,
    });
  }

  observe(subChatId: string, event: AgentTurnEvent): void {
    const turn = this.#turns.get(subChatId);
    if (event.type === 'turn.started') {
      this.#turns.set(subChatId, { calls: new Set(), receipts: [], prepared: new Map() });
    } else if (event.type.startsWith('turn.')) {
      this.#turns.delete(subChatId);
    } else if (event.type === 'tool.started' && event.call.name.endsWith(cronToolName)) {
      turn?.calls.add(event.call.id);
    } else if (event.type === 'tool.completed' && turn?.calls.delete(event.callId)) {
      const found = receipt(event.result);
      if (found) turn.receipts.push(found);
    }
  }

  async prepare(subChatId: string, { service }: Agent, id: string, isCurrent: () => boolean) {
    const snapshot = await service.prepareScheduleChange(id, isCurrent);
    this.#turns.get(subChatId)?.prepared.set(id, snapshot);
    return snapshot;
  }

  /** Records the changed task with the dashboard. Throws "conflict" unless the change has demonstrably happened. */
  async complete(
    subChatId: string,
    { service, repository }: Agent,
    change: { id: string; taskId: string; mutation: ScheduleMutation },
    isCurrent: () => boolean,
  ): Promise<DashboardItem> {
    const { id, taskId, mutation } = change;
    const turn = this.#turns.get(subChatId);
    const before = turn?.prepared.get(id);
    if (!before || !turn?.receipts.some((found) => namesTask(found, taskId))) {
      throw new DashboardError('conflict');
    }
    const after = await service.observeScheduleTask(before, taskId, isCurrent);
    if (!matchesMutation(mutation, before, after)) throw new DashboardError('conflict');
    const attached = mutation.action === 'remove' ? null : taskId;
    return this.attach({ service, repository }, id, attached, isCurrent);
  }

  attach(
    { repository }: Agent,
    id: string,
    taskId: string | null,
    isCurrent: () => boolean,
  ): Promise<DashboardItem> {
    const guard = (): void => {
      repository.assertActive();
      if (!isCurrent()) throw new DashboardError('disabled');
    };
    return repository.transaction(async () =>
      repository.attachTask(await repository.get(id), taskId, guard),
    );
  }
}

function namesTask({ taskId, task }: Record<string, unknown>, id: string): boolean {
  return (
    taskId === id || (typeof task === 'object' && task !== null && 'id' in task && task.id === id)
  );
}
