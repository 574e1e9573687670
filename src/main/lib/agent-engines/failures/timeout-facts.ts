import { lookupTable } from '#shared/lookup-table.ts';
import {
  type EngineFailureSource,
  type EngineTimeoutFacts,
  engineTimeoutFactsSchema,
} from '#shared/messages/engine-failure.ts';

const unattributed: EngineTimeoutFacts = {
  origin: 'unattributed',
  operation: 'unknown',
  deadlineOwner: 'unknown',
};

export function readEngineTimeoutFacts(value: unknown): EngineTimeoutFacts | undefined {
  return engineTimeoutFactsSchema.safeParse(value).data;
}

/** Reads the time-out details that an engine reports, unless the rest of its report contradicts them. */
export function readEnvelopeTimeoutFacts(
  value: unknown,
  source: Partial<EngineFailureSource>,
): EngineTimeoutFacts | undefined {
  const facts = readEngineTimeoutFacts(value);
  if (!facts) return undefined;
  const { origin, operation, deadlineOwner } = facts;
  const saysNothing = origin === 'unattributed' && operation === 'unknown';
  // Only the engine knows about its own deadlines, so its claim is accepted.
  if (saysNothing || deadlineOwner === 'harness') return facts;
  const implied = impliedFacts(source);
  const agrees =
    implied.origin !== 'unattributed' &&
    implied.origin === origin &&
    implied.deadlineOwner === deadlineOwner &&
    implied.operation === operation;
  return agrees ? facts : undefined;
}

/** Determines whose deadline expired, as far as the source shows. */
export function resolveFailureTimeout(
  source: Partial<EngineFailureSource> = {},
): EngineTimeoutFacts {
  return readEnvelopeTimeoutFacts(source.timeout, source) ?? impliedFacts(source);
}

/** Maps the time-out codes of our network layer to the operation that timed out. */
const operationsByCode = lookupTable<EngineTimeoutFacts['operation']>({
  UND_ERR_CONNECT_TIMEOUT: 'connect',
  UND_ERR_HEADERS_TIMEOUT: 'response',
  UND_ERR_BODY_TIMEOUT: 'response',
  DEADLINE_EXCEEDED: 'request',
});

function impliedFacts({
  code,
  type,
  httpStatus,
}: Partial<EngineFailureSource>): EngineTimeoutFacts {
  const operation = operationsByCode[String(code)];
  if (operation) return { origin: 'client', operation, deadlineOwner: 'network-runtime' };
  if (code === 'ACP_REQUEST_TIMEOUT') {
    return { origin: 'client', operation: 'request', deadlineOwner: 'acp-session' };
  }
  if (type === 'timeout_error') {
    return { origin: 'provider', operation: 'response', deadlineOwner: 'provider' };
  }
  if (httpStatus === 408 || httpStatus === 504) {
    return { origin: 'gateway', operation: 'request', deadlineOwner: 'gateway' };
  }
  return unattributed;
}
