import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { type CloudEvent, decodeCloudRecords } from '../records/decode-records.ts';
import {
  type CloudProjection,
  type CloudTurnState,
  type OpenInteraction,
  projectCloudRecords,
} from '../records/project-records.ts';
import type { CloudOccupancy } from './cloud-attempts.ts';

export interface CloudBinding {
  scope: CloudScope;
  taskId: string;
}

export interface CloudSessionFacts extends CloudBinding {
  /** The signed-in identity is ready for cloud work. */
  identityReady: boolean;
  connection: 'connected' | 'connecting' | 'disconnected';
  sessionState: 'open' | 'loading' | 'closed';
  /** The state of the latest turn. */
  turnState: CloudTurnState | 'idle';
  activeInteractions: readonly OpenInteraction[];
}

export type CloudSendAvailability =
  | { canSend: true }
  | {
      canSend: false;
      reason:
        | 'IDENTITY_NOT_READY'
        | 'CONNECTION_UNAVAILABLE'
        | 'SESSION_NOT_OPEN'
        | 'DELIVERY_PENDING'
        | 'AWAITING_TURN'
        | 'TURN_NOT_ENDED';
    };

export interface CloudViewSnapshot {
  /** Grows with each change. */
  stateRevision: number;
  facts: CloudSessionFacts;
  projection: Pick<CloudProjection, 'messages' | 'turns'>;
  sendAvailability: CloudSendAvailability;
}

interface ViewInput extends Omit<CloudSessionFacts, 'turnState' | 'activeInteractions'> {
  stateRevision: number;
  events: readonly CloudEvent[];
  occupancy: CloudOccupancy;
}

/** Returns what a window shows of a task. */
export function computeCloudViewSnapshot(input: ViewInput): CloudViewSnapshot {
  const { events, occupancy, stateRevision, ...known } = input;
  const { messages, turns, activeInteractions } = projectCloudRecords(decodeCloudRecords(events));
  const turnState = [...turns.values()].at(-1)?.state ?? ('idle' as const);
  const facts: CloudSessionFacts = { ...known, turnState, activeInteractions };
  return {
    stateRevision,
    facts,
    projection: { messages, turns },
    sendAvailability: computeCloudSendAvailability(facts, occupancy),
  };
}

/** Says whether the user can send a message now. */
export function computeCloudSendAvailability(
  facts: CloudSessionFacts,
  occupancy: CloudOccupancy,
): CloudSendAvailability {
  const { identityReady, connection, sessionState, turnState, activeInteractions } = facts;
  const isOwn = occupancy.taskId === facts.taskId && sameCloudScope(occupancy.scope, facts.scope);
  const refuse = (reason: Extract<CloudSendAvailability, { canSend: false }>['reason']) =>
    ({ canSend: false, reason }) as const;
  if (!identityReady) return refuse('IDENTITY_NOT_READY');
  if (connection !== 'connected') return refuse('CONNECTION_UNAVAILABLE');
  if (sessionState !== 'open') return refuse('SESSION_NOT_OPEN');
  if (!isOwn || occupancy.kind === 'delivery-pending') return refuse('DELIVERY_PENDING');
  if (occupancy.kind === 'accepted-awaiting-start') return refuse('AWAITING_TURN');
  const isRunning = occupancy.kind === 'accepted-turn-running' || turnState === 'running';
  return isRunning || activeInteractions.length > 0 ? refuse('TURN_NOT_ENDED') : { canSend: true };
}
