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

/** What an engine says of a deadline, unless the rest of what it says speaks against it. */
export function readEnvelopeTimeoutFacts(
  value: unknown,
  source: Partial<EngineFailureSource>,
): EngineTimeoutFacts | undefined {
  const facts = readEngineTimeoutFacts(value);
  if (!facts) return undefined;
  const { origin, operation, deadlineOwner } = facts;
  const saysNothing = origin === 'unattributed' && operation === 'unknown';
  // Only the engine itself can know of its own deadlines.
  if (saysNothing || deadlineOwner === 'harness') return facts;
  const implied = impliedFacts(source);
  const agrees =
    implied.origin !== 'unattributed' &&
    implied.origin === origin &&
    implied.deadlineOwner === deadlineOwner &&
    implied.operation === operation;
  return agrees ? facts : undefined;
}

/** Whose deadline it was, as far as the source tells. */
export function resolveFailureTimeout(
  source: Partial<EngineFailureSource> = {},
): EngineTimeoutFacts {
  return readEnvelopeTimeoutFacts(source.timeout, source) ?? impliedFacts(source);
}

/** Deadlines that our own network sets. */
const operationsByCode: Record<string, EngineTimeoutFacts['operation']> = {
  UND_ERR_CONNECT_TIMEOUT: 'connect',
  UND_ERR_HEADERS_TIMEOUT: 'response',
  UND_ERR_BODY_TIMEOUT: 'response',
  DEADLINE_EXCEEDED: 'request',
};

function impliedFacts({
  code,
  type,
  httpStatus,
}: Partial<EngineFailureSource>): EngineTimeoutFacts {
  const operation = operationsByCode[String(code)];
  if (operation) return { origin: 'client', operation, deadlineOwner: 'network-runtime' };
  if (type === 'timeout_error') {
    return { origin: 'provider', operation: 'response', deadlineOwner: 'provider' };
  }
  if (httpStatus === 408 || httpStatus === 504) {
    return { origin: 'gateway', operation: 'request', deadlineOwner: 'gateway' };
  }
  return unattributed;
}
