import {
  parseWorkerIdentity,
  type SupervisionEvent,
  type WorkerIdentity,
} from '#platform/app-runtime/protocol.ts';
import { isRecord } from '#shared/json.ts';

/** Something that happened to a worker. */
export type WorkerEvent =
  | { readonly type: 'worker.process-exit'; readonly location: Readonly<Record<string, unknown>> }
  | {
      readonly type: 'worker.restart' | 'worker.restart-exhausted';
      readonly workerId: string;
      readonly generation: number;
    }
  | {
      readonly type: 'worker.exit';
      readonly identity: WorkerIdentity;
      readonly code: number | null;
      readonly signal: string | null;
    }
  | {
      readonly type: 'invocation.cancelled';
      readonly identity: WorkerIdentity;
      readonly requestId: string;
      readonly traceId: string;
    }
  | {
      readonly type: 'worker.ready' | 'cell.exit' | 'worker.termination-failed';
      readonly identity: WorkerIdentity;
    };

/** Returns what an App Host reports, or undefined if the report lacks what its readers need. */
export function superviseWorkerEvents(raw: SupervisionEvent): WorkerEvent | undefined {
  const details = isRecord(raw.details) ? raw.details : {};
  switch (raw.event) {
    case 'worker.process-exit':
      return typeof details.processInstanceId === 'string'
        ? { type: raw.event, location: details }
        : undefined;
    case 'worker.restart':
    case 'worker.restart-exhausted':
      return { type: raw.event, workerId: raw.workerId, generation: raw.generation };
  }
  const identity = parseWorkerIdentity(details);
  if (!identity) return undefined;
  switch (raw.event) {
    case 'worker.exit': {
      const { code, signal } = details;
      return {
        type: 'worker.exit',
        identity,
        code: typeof code === 'number' ? code : null,
        signal: typeof signal === 'string' ? signal : null,
      };
    }
    case 'invocation.cancelled': {
      const { requestId, traceId } = details;
      if (typeof requestId !== 'string' || typeof traceId !== 'string') return undefined;
      return { type: 'invocation.cancelled', identity, requestId, traceId };
    }
    default:
      return { type: raw.event as 'worker.ready', identity };
  }
}
