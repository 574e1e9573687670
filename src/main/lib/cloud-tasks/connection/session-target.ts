import * as z from 'zod';
import type { JoinAnswer } from '#shared/cloud-sessions/protocol.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

/** Names the computer on which a session runs. A session without one runs in the cloud. */
export interface DesktopTarget {
  deviceId: string;
  /** The log that the computer keeps of the session. It gets another one when its history is replaced. */
  eventStreamId?: string;
}

/** Names a session. */
export interface SessionRef extends Partial<DesktopTarget> {
  readonly sourceId: string;
  readonly sessionId: string;
}

export interface DesktopJoin {
  target: DesktopTarget;
  execution: NonNullable<JoinAnswer['desktop_execution']>;
}

/** The computer has replaced the session's history since the client read it. */
export class DesktopJoinError extends CodedError {
  constructor() {
    super('PROTOCOL_UNSUPPORTED', {
      message: 'Invalid desktop join acknowledgement (activation or event stream)',
    });
  }
}

const targetSchema = z.object({
  deviceId: z.string().trim().min(1).max(256),
  eventStreamId: z.string().min(1).max(256).optional(),
});

const desktopKeys = ['desktop_device_id', 'desktop_runtime_id', 'desktop_event_stream_id'];

export function validateDesktopTarget(target: DesktopTarget): DesktopTarget {
  return targetSchema.parse(target);
}

/** Reads a session's `extra_data`. Returns undefined for a session that runs in the cloud. */
export function parseDesktopExecutionTarget(extraData: unknown): DesktopTarget | undefined {
  if (!isRecord(extraData)) return undefined;
  const { execute_env: environment, compute_type: computeType } = extraData;
  const runsOnDesktop =
    (typeof environment === 'string' && environment.startsWith('desktop_')) ||
    computeType === 'local' ||
    desktopKeys.some((key) => extraData[key] !== undefined);
  if (!runsOnDesktop) return undefined;
  const { desktop_device_id: deviceId, desktop_event_stream_id: eventStreamId } = extraData;
  const isStream = eventStreamId === undefined || typeof eventStreamId === 'string';
  if (typeof deviceId !== 'string' || !isStream)
    throw new Error('Desktop extra_data requires explicit device identifier');
  return validateDesktopTarget({ deviceId, ...(eventStreamId !== undefined && { eventStreamId }) });
}

/** Returns undefined for a session in the cloud. Throws if the computer answers for another history. */
export function parseDesktopJoinAck(
  target: DesktopTarget | undefined,
  { desktop_execution: execution, eventStreamId }: Partial<JoinAnswer>,
): DesktopJoin | undefined {
  if (!target) return undefined;
  const isExpected = !target.eventStreamId || target.eventStreamId === eventStreamId;
  if (!execution || !eventStreamId || !isExpected) throw new DesktopJoinError();
  return { target: { ...target, eventStreamId }, execution: { ...execution } };
}

/** Returns the session with its computer, if it runs on one. Throws if that is incomplete or contradictory. */
export function resolveSessionRef(
  session: SessionRef | string,
  defaultSourceId: string,
  target?: DesktopTarget,
): SessionRef {
  const given: SessionRef =
    typeof session === 'string' ? { sourceId: defaultSourceId, sessionId: session } : session;
  const { sourceId, sessionId } = given;
  if (sessionId.trim() === '') throw new Error('Session ID must not be empty');
  const conflicts = (['deviceId', 'eventStreamId'] as const).some(
    (key) => given[key] !== undefined && target?.[key] !== undefined && given[key] !== target[key],
  );
  if (conflicts) throw new Error('Conflicting session device targets');
  const { deviceId, eventStreamId } = { ...given, ...target };
  if (deviceId === undefined) {
    if (eventStreamId !== undefined) throw new Error('eventStreamId requires deviceId');
    return Object.freeze({ sourceId, sessionId });
  }
  const device = validateDesktopTarget({ deviceId, eventStreamId });
  return Object.freeze({ sourceId, sessionId, ...device });
}

/** The computer keeps another history of the session by now. */
export function withoutEventStream({ eventStreamId: _outdated, ...ref }: SessionRef): SessionRef {
  return Object.freeze(ref);
}
