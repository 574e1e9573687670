import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { unknownOperation, type WorkerCapability } from './worker-capabilities.ts';

type Check = () => void;

/** Runs the long activities of applications and tells how they stand. */
export interface ActivityTaskService {
  submit: (ownerId: string, input: unknown, assertCurrent: Check) => Promise<unknown>;
  stop: (ownerId: string, activityId: string, assertCurrent: Check) => Promise<unknown>;
  dismiss: (ownerId: string, activityId: string) => unknown;
  open: (ownerId: string, activityId: string) => unknown;
  /** Returns the id of a stream that only this owner can read. */
  openStream: (ownerId: string, options: { withPreview: boolean }) => Promise<string>;
  nextItem: (ownerId: string, streamId: string, signal: AbortSignal) => Promise<unknown>;
  closeStream: (ownerId: string, streamId: string) => unknown;
  release: (ownerId: string) => void;
  dispose: () => void;
}

/** Loads the activity service with the first use, once. */
export class ActivityExecution {
  readonly #load: () => Promise<ActivityTaskService>;
  #service: Promise<ActivityTaskService> | undefined;
  #isDisposed = false;

  constructor(load: () => Promise<ActivityTaskService>) {
    this.#load = load;
  }

  async require(): Promise<ActivityTaskService> {
    this.#assertInUse();
    this.#service ??= this.#load();
    const service = await this.#service;
    this.#assertInUse();
    return service;
  }

  release(ownerId: string): void {
    this.#service?.then(
      (service) => service.release(ownerId),
      () => undefined,
    );
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    this.#service?.then(
      (service) => service.dispose(),
      () => undefined,
    );
  }

  #assertInUse(): void {
    if (this.#isDisposed) throw new Error('Activity execution is disposed');
  }
}

const activitySchema = z.object({ activityId: z.string().min(1) });
const streamSchema = z.object({ streamId: z.string().min(1) });

/** Lets an application run activities, and follow its own but no others. */
export function createActivityCapability(execution: ActivityExecution): WorkerCapability {
  return async ({ installationId: ownerId }, operation, payload, { signal }) => {
    const assertCurrent = (): void => {
      if (!signal.aborted) return;
      throw new AgentCapabilityError('INVOCATION_CANCELLED', 'The invocation has ended');
    };
    assertCurrent();
    const service = await execution.require();
    assertCurrent();
    switch (operation) {
      case 'submit':
        return service.submit(ownerId, payload, assertCurrent);
      case 'stop':
        return service.stop(ownerId, activitySchema.parse(payload).activityId, assertCurrent);
      case 'dismiss':
      case 'open':
        return service[operation](ownerId, activitySchema.parse(payload).activityId);
      case 'stream.open':
      case 'stream.openWithPreview': {
        const withPreview = operation === 'stream.openWithPreview';
        return { streamId: await service.openStream(ownerId, { withPreview }) };
      }
      case 'stream.next':
        return service.nextItem(ownerId, streamSchema.parse(payload).streamId, signal);
      case 'stream.return':
        return service.closeStream(ownerId, streamSchema.parse(payload).streamId);
      default:
        throw unknownOperation(`activity.${operation}`);
    }
  };
}
