import { expect, test } from 'vitest';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { ModelFailure } from '#platform/agent-sdk/model/model-failure.ts';
import { CodedError } from '#shared/errors.ts';
import { isEngineFailure } from '#shared/messages/engine-failure.ts';
import {
  createEngineCleanupError,
  EngineFailureError,
  readTerminalEngineFailure,
} from './engine-failure-error.ts';
import { createEngineFailure, deriveFailureClassification } from './engine-failure.ts';
import {
  hasMalformedFailureSource,
  phaseForCode,
  projectEngineFailureSource,
  readServiceFailureDiagnostic,
  sourceFingerprint,
} from './failure-source.ts';
import { decodeZezeziziRuntimeFailure } from './sdk-failures.ts';
import { readEngineTimeoutFacts, readEnvelopeTimeoutFacts } from './timeout-facts.ts';

const observation = { phase: 'turn', protocol: 'zezezizi-sdk' } as const;
const namespace = 'zezezizi-result';

test.each([
  [undefined, undefined, 'missing-source-code'],
  [{ namespace, code: '' }, undefined, 'missing-source-code'],
  [{ namespace, code: 0 }, undefined, 'fallback-code'],
  [{ namespace, code: '0' }, undefined, 'fallback-code'],
  [{ namespace, code: 503 }, undefined, 'unmapped-code'],
  [{ namespace, code: 503 }, 'invalid-envelope', 'invalid-envelope'],
])('an unknown failure from %o is unclassified: %s %s', (source, given, unclassifiedReason) => {
  expect(deriveFailureClassification({ kind: 'unknown', source }, given)).toEqual({
    classificationStatus: 'unclassified',
    unclassifiedReason,
  });
});

test('a created record is valid and always has a message', () => {
  const input = { observation, decoderId: 'test', kind: 'timeout', source: { namespace } } as const;
  const failure = createEngineFailure(input);
  expect(failure).toMatchObject({
    safeMessage: 'Engine request failed',
    source: { timeout: { origin: 'unattributed', deadlineOwner: 'unknown' } },
  });
  expect(isEngineFailure(failure)).toBe(true);
  expect(isEngineFailure({ ...failure, safeMessage: 'a'.repeat(2049) })).toBe(true);
  expect(isEngineFailure({ ...failure, safeMessage: 'a'.repeat(2050) })).toBe(false);
  expect(isEngineFailure({ ...failure, schemaVersion: 2 })).toBe(false);
});

test('a time-out names a plausible owner and agrees with its source', () => {
  const facts = { origin: 'client', operation: 'connect', deadlineOwner: 'network-runtime' };
  expect(readEngineTimeoutFacts({ ...facts, timeoutMs: -1 })).toEqual(facts);
  expect(readEngineTimeoutFacts({ ...facts, deadlineOwner: 'gateway' })).toBeUndefined();
  expect(readEnvelopeTimeoutFacts(facts, { code: 'UND_ERR_CONNECT_TIMEOUT' })).toEqual(facts);
  expect(readEnvelopeTimeoutFacts(facts, { httpStatus: 504 })).toBeUndefined();
  expect(readEnvelopeTimeoutFacts(facts, {})).toBeUndefined();

  const timeout = { ...facts, deadlineOwner: 'harness', timeoutMs: 604_800_000 };
  expect(hasMalformedFailureSource({ timeout })).toBe(false);
  expect(hasMalformedFailureSource({ timeout: { ...timeout, timeoutMs: 604_800_001 } })).toBe(true);
  expect(hasMalformedFailureSource({ httpStatus: 600 })).toBe(true);
  expect(hasMalformedFailureSource({ code: '' })).toBe(true);
});

test.each([
  ['ENOTFOUND', 'system_dns', 'system_dns'],
  ['UND_ERR_CONNECT_TIMEOUT', 'tcp_connect', 'proxy_tcp_connect'],
  ['CERT_HAS_EXPIRED', 'tls_handshake', 'tls_handshake'],
  ['EPROTO', 'tls_handshake', 'tls_handshake'],
  ['EPROTONOSUPPORT', 'unknown', 'unknown'],
])('%s breaks a request at %s, or %s through a proxy', (code, direct, viaProxy) => {
  expect([phaseForCode(code, false), phaseForCode(code, true)]).toEqual([direct, viaProxy]);
});

test('logs known identifiers, and only a fingerprint of other text', () => {
  const source = { namespace, code: 7, type: 'something private' };
  const projection = projectEngineFailureSource(source);
  expect(projection).toEqual({ sourceNamespace: namespace, sourceCode: 7 });
  expect(sourceFingerprint(source, projection)).toMatch(/^[0-9a-f]{64}$/);
  const known = { namespace, code: 7 };
  expect(sourceFingerprint(known, projectEngineFailureSource(known))).toBeUndefined();
  const trap = Object.defineProperty({}, 'namespace', { get: () => namespace });
  expect(projectEngineFailureSource(trap)).toEqual({});
  const diagnostic = { schemaVersion: 1, stage: 'directory-snapshot', component: 'workspace' };
  expect(readServiceFailureDiagnostic({ ...diagnostic, code: 'odd' })).toEqual(diagnostic);
});

test('finds the terminal failure behind a failed clean-up', () => {
  const cleanup = createEngineCleanupError(new Error('stuck'));
  expect(createEngineCleanupError(cleanup)).toBe(cleanup);
  const failure = createEngineFailure({ observation, decoderId: 'test', kind: 'network' });
  const ended = new EngineFailureError(failure);
  expect(readTerminalEngineFailure(new AggregateError([cleanup, ended]))).toBe(failure);
  expect(readTerminalEngineFailure(new Error('outer', { cause: cleanup }))).toBe(cleanup.failure);
  const others = Array.from({ length: 8 }, () => new Error('other'));
  expect(readTerminalEngineFailure(new AggregateError([...others, ended]))).toBeUndefined();
  const circular = new Error('outer');
  circular.cause = new Error('inner', { cause: circular });
  expect(readTerminalEngineFailure(circular)).toBeUndefined();
});

const refused = Object.assign(new Error('connect'), { code: 'ECONNREFUSED' });

test.each([
  [new CodedError('model_route_missing'), { kind: 'model-not-found' }],
  [new LocalIdentityError('IDENTITY_REQUIRED'), { kind: 'authentication-required' }],
  [
    new CodedError('WORKING_DIRECTORY_MISSING'),
    { reason: 'session-create-directory', stableCode: { value: 10404 } },
  ],
  [
    new Error('fetch failed', { cause: refused }),
    { kind: 'network', source: { code: 'ECONNREFUSED', networkPhase: 'tcp_connect' } },
  ],
  [
    new ModelFailure('rate-limited', 'Slowly', { source: { http_status: 429 } }),
    { kind: 'rate-limited', safeMessage: 'Slowly', source: { httpStatus: 429 } },
  ],
  [new Error('Odd'), { kind: 'unknown', safeMessage: 'Odd' }],
])('%s is judged', (error, failure) => {
  const decoded = decodeZezeziziRuntimeFailure(error, 'initialize');
  expect(decoded).toMatchObject({ phase: 'initialize', ...failure });
  expect(isEngineFailure(decoded)).toBe(true);
});
