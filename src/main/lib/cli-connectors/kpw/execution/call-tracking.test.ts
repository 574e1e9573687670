import { expect, it } from 'vitest';
import { createKpwCallTrackingFieldsReader, getKpwTrackingCommand } from './call-tracking.ts';
import { kpwExceptionOutcome } from './call-outcome.ts';
import { isUnifiedFailureEnvelope, parseKpwJsonOutput, redactSensitiveText } from './kpw-output.ts';
import { KpwManagedAuthError } from './managed-auth-error.ts';
import { KpwSpawnError } from './run-kpw.ts';

it('tracks a call with the identity under which it began', () => {
  const account = { user: 'ann', orgId: 'acme', version: 1 };
  const readFields = createKpwCallTrackingFieldsReader({
    getUser: () => ({ user_id: account.user }),
    getStatus: () => ({ sessionGeneration: 1, identityVersion: account.version }),
    getOrgId: () => account.orgId,
  });
  const ann = { user_id: 'ann', org_id: 'acme' };
  expect(readFields('managed')).toMatchObject({ ...ann, auth_mode: 'managed' });
  account.version = 2;
  expect(readFields('managed')).not.toHaveProperty('auth_mode');
  account.user = 'bob';
  expect(readFields('managed')).toMatchObject(ann);
});

it.each([
  ['doc list --name secret', 'doc list'],
  ['--format json -v doc --profile x create', 'doc create'],
  ['api GET /x', 'api'],
  ['--version', 'version'],
  ['help doc', 'help'],
  ['-h', 'help'],
  ['doc --version', 'unknown'],
  ['doc secret', 'unknown'],
  ['--format', 'unknown'],
  ['--unknown doc list', 'unknown'],
])('tracks %j as %j', (line, command) => {
  expect(getKpwTrackingCommand(line.split(' '))).toBe(command);
});

const aborted = AbortSignal.abort();
const running = new AbortController().signal;

it.each([
  [new KpwManagedAuthError('KPW_TOKEN_TTL_TOO_SHORT'), running, 'credential_failed', 'credential'],
  [new KpwManagedAuthError('KPW_TOKEN_FETCH_TIMEOUT'), running, 'timeout', 'credential'],
  [new KpwManagedAuthError('KPW_IDENTITY_CHANGED'), aborted, 'identity_changed', 'execute'],
  [new KpwManagedAuthError('KPW_MANAGED_PATH_UNAVAILABLE'), running, 'unknown', 'execute'],
  [new KpwSpawnError('missing'), running, 'spawn_failed', 'execute'],
  [new Error(), aborted, 'interrupted', 'execute'],
])('explains the failure %s', (error, signal, host_error_code, failure_stage) => {
  expect(kpwExceptionOutcome(error, signal, 'execute')).toMatchObject({
    host_error_code,
    failure_stage,
  });
});

it('reads the tool’s JSON between known lines of emulators only', () => {
  const noise = 'rosetta: meaningless REX prefix used';
  expect(parseKpwJsonOutput(`${noise}\r\n{"a":\n1}\n\n${noise}\n`)).toEqual({ a: 1 });
  expect(() => parseKpwJsonOutput(`${noise}\nhello\n{"a":1}`)).toThrow(SyntaxError);
  const envelope = { ok: false, outcome: 'failure', error: { type: 'auth', exit_code: 3 } };
  expect([3, 1, 0].map((code) => isUnifiedFailureEnvelope(envelope, code))).toEqual([
    true,
    false,
    false,
  ]);
  expect(isUnifiedFailureEnvelope({ ...envelope, data: null }, 3)).toBe(false);
});

it.each([
  ['run --token=abc --x "y"', 'run --token=[REDACTED] --x "y"'],
  [`--access-token 'a b' c`, `--access-token '[REDACTED]' c`],
  ['{"refreshToken":"a\\"b","code":5}', '{"refreshToken":"[REDACTED]","code":5}'],
  ['password: abc, user: ann', 'password: [REDACTED], user: ann'],
  ['Authorization: Bearer abc.def x', 'Authorization: Bearer [REDACTED] x'],
  ['the exact one', 'the [REDACTED] one'],
])('redacts %j', (text, expected) => {
  expect(redactSensitiveText(text, ['exact'])).toBe(expected);
});
