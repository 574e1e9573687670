import { clampBounds, type DisplayService, resizeFromCorner } from './surface-bounds.ts';
import {
  invalidRequest,
  placeWindow,
  readTaskInput,
  readTaskSubmission,
  type SurfaceRecord,
  type SurfaceScope,
  type TaskSubmission,
} from './surface-records.ts';

/** Turns what the user writes into tasks of the agent. */
export interface TaskService {
  /** Throws unless the application may start a task for this activity. */
  validateActivity: (activityId: string, scope: SurfaceScope) => void | Promise<void>;
  submit: (
    submission: TaskSubmission & { activityId: string; routeId: string; scope: SurfaceScope },
  ) => Promise<void>;
  releaseRoute: (routeId: string) => void | Promise<void>;
}

interface Deps {
  displays: DisplayService;
  tasks?: TaskService;
}

/** The room that the composer needs, in pixels. */
const inputSize = { width: 420, height: 300 };
const accepted = { ok: true } as const;

/** Opens a surface's window into a small composer, and back. */
export class SurfaceTaskInput {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async open(record: SurfaceRecord, request: unknown): Promise<void> {
    const { tasks, displays } = this.#deps;
    if (!tasks || record.taskInput) {
      throw invalidRequest('Task input is unavailable or already open');
    }
    const { activityId, attachments } = readTaskInput(request);
    await tasks.validateActivity(activityId, record.activation.scope);
    const { workArea } = await displays.getDisplayMatching(record.bounds);
    // Another request may have opened the input meanwhile.
    if (record.taskInput) throw invalidRequest('Task input is unavailable or already open');
    const frozen = attachments?.map((attachment) => Object.freeze({ ...attachment }));
    record.taskInput = Object.freeze({ activityId, ...(frozen && { attachments: frozen }) });
    record.taskInputRevision += 1;
    record.taskInputBounds = record.bounds;
    record.moveBounds = undefined;
    const size = {
      width: Math.max(record.bounds.width, inputSize.width),
      height: Math.max(record.bounds.height, inputSize.height),
    };
    await placeWindow(record, clampBounds(resizeFromCorner(record.bounds, size), workArea));
    const { width, height } = record.bounds;
    record.taskInputLayout = Object.freeze({ frame: { left: 0, top: 0, width, height } });
    await record.window.setClickThrough(null);
    await record.window.focus();
  }

  async submit(record: SurfaceRecord, request: unknown): Promise<typeof accepted> {
    const { tasks } = this.#deps;
    const { taskInput, routeId, activation } = record;
    if (!tasks || !taskInput) throw invalidRequest('Task input is not open');
    if (record.taskSubmitting) throw invalidRequest('Task submission is in progress');
    const submission = readTaskSubmission(request);
    const { activityId } = taskInput;
    record.taskSubmitting = true;
    try {
      await tasks.submit({ ...submission, activityId, routeId, scope: activation.scope });
    } finally {
      record.taskSubmitting = false;
    }
    return accepted;
  }

  async close(record: SurfaceRecord): Promise<typeof accepted> {
    if (record.taskSubmitting) throw invalidRequest('Task submission is in progress');
    record.taskInputRevision += 1;
    await this.release(record, { restoresBounds: true });
    await record.window.setClickThrough([]);
    return accepted;
  }

  /** Forgets the input, and gives the window its earlier place if it remains. */
  async release(
    record: SurfaceRecord,
    { restoresBounds }: { restoresBounds: boolean },
  ): Promise<void> {
    const earlier = record.taskInputBounds;
    record.taskInput = undefined;
    record.taskInputBounds = undefined;
    record.taskInputLayout = undefined;
    if (earlier && restoresBounds && !record.window.isClosed) {
      const { workArea } = await this.#deps.displays.getDisplayMatching(earlier);
      await placeWindow(record, clampBounds(earlier, workArea, record.anchor));
    }
    await this.#deps.tasks?.releaseRoute(record.routeId);
  }
}
