import { createEngineFailure } from '#main/lib/agent-engines/failures/engine-failure.ts';
import { decodeModelFailure } from '#main/lib/agent-engines/failures/sdk-failures.ts';
import { cutAnswerFailure } from '#platform/agent-sdk/model/model-failure.ts';
import type { EngineFailure } from '#shared/messages/engine-failure.ts';

/** A failure to process one of these does not fail the turn. */
export const auxiliaryEventTypes = new Set([
  'UsageUpdate',
  'ContextUsage',
  'AvailableCommandsUpdated',
  'Custom',
]);

/** Returns the failure of a turn whose engine has said something that could not be processed. */
export function createChannelFailure(message: string, code: string): EngineFailure {
  return createEngineFailure({
    observation: { phase: 'turn', protocol: 'host', cause: new Error(message) },
    decoderId: 'host-failure-v1',
    kind: 'protocol-error',
    source: { namespace: 'engine-runtime-event-channel', code },
  });
}

/** Returns the failure of a turn whose answers reach their greatest length again and again. */
export function cutAnswer(): EngineFailure {
  const { kind, reason, source } = cutAnswerFailure(false);
  return decodeModelFailure({ phase: 'turn', protocol: 'host' }, kind, reason, source);
}
