import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { installLocalIdentitySource, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { silentLogger } from '#shared/logger.ts';
import type { PendingSubmission } from '#shared/security/sensitive-checks.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { SensitiveDetectorProcess } from '../detector/detector-process.ts';
import type { RuleDocument } from '../detector/rule-candidate.ts';
import { SensitiveRules } from '../detector/sensitive-rules.ts';
import { SensitiveCredentialVault } from '../vault/credential-vault.ts';
import { maskSensitivePreview, toScanText } from './findings.ts';
import { SensitiveInspector } from './inspector.ts';
import { SubmissionChecks } from './submission-checks.ts';
import { ToolChecks } from './tool-checks.ts';

const key = 'sk-madeup0123456789abcdefghij';
const scope = { identityKey: 'ann', identityVersion: 1, activationId: 'first' };
const inScope = <Result>(work: () => Result) => runWithChatIdentityScope(scope, work);

function setUp(policy: Partial<RuleDocument> = {}, program = 'detector-worker.ts') {
  const clock = { now: 0 };
  const log = silentLogger;
  const detector = new SensitiveDetectorProcess({
    rules: new SensitiveRules({ readPolicy: () => policy, getGeneration: () => 1 }),
    ruleDirectory: temporaryDirectory(),
    programPath: path.join(import.meta.dirname, '../detector', program),
    nodeArguments: ['--import', 'tsx'],
    runProgram,
    now: () => clock.now,
    log,
  });
  onTestFinished(() => detector.stop());
  onTestFinished(
    installLocalIdentitySource({
      activeScope: scope,
      pausedScope: undefined,
      requireScope: () => scope,
      waitForScope: async () => {},
    }),
  );
  const vault = new SensitiveCredentialVault();
  const outcomes: string[] = [];
  const inspector = new SensitiveInspector({
    detector,
    vault,
    getDefaultAction: () => 'prompt',
    record: (_event, { outcome }) => void outcomes.push(outcome),
  });
  const submissions = new SubmissionChecks({ inspector, vault, tracking: { track() {} }, log });
  const center = { isOn: true };
  const tools = new ToolChecks({
    inspector,
    vault,
    isCenterEnabled: () => center.isOn,
    isDetectionEnabled: () => true,
  });
  const send = (prompt: string) =>
    inScope(() =>
      submissions.check({ subChatId: 'chat', prompt }, { origin: 'local', owner: 'page' }),
    );
  const nextHeld = () =>
    new Promise<PendingSubmission>((resolve) =>
      submissions.onEvent((event) => event.type === 'registered' && resolve(event.snapshot)),
    );
  return { clock, detector, vault, outcomes, submissions, center, tools, send, nextHeld };
}

test('the built-in rules find secrets and leave ordinary text alone', async () => {
  const { detector } = setUp();
  const pem = `-----BEGIN RSA PRIVATE KEY-----\n${'QUJD'.repeat(16)}\n-----END RSA PRIVATE KEY-----`;
  const secrets = [
    ['密钥 ', key, '。'],
    ['My password is ', 'hunter2024', '.'],
    ['The password for the guest network is ', 'welcome-2024', ''],
    ['Das Passwort lautet ', 'Sommer2024!', ''],
    ['Kennwort für das Portal: ', 'Sommer2024', ''],
    ['db://me:', 's3cret!', '@host'],
    ['a\n', pem, '\nb'],
  ] as const;
  const ordinary = [
    'password = readPassword()',
    'The password for the portal is on page 12345678 of the letter',
    'task-management-for-the-year-2024',
    'https://a.test:8080/x@y',
  ];
  const texts = [...secrets.map((pieces) => pieces.join('')), ...ordinary].map((text, id) =>
    toScanText(String(id), text),
  );
  await detector.ready();
  const { findings } = await detector.scan(texts);
  const masked = secrets.map(
    ([before, secret, after]) => before + '*'.repeat(secret.length) + after,
  );
  expect(maskSensitivePreview(texts, findings)).toBe([...masked, ...ordinary].join('\n'));
});

test("the organisation's rules refuse or replace without asking", async () => {
  const { send, outcomes } = setUp({
    rules: [
      { name: 'card', pattern: String.raw`\d{16}`, action: 'deny' },
      {
        name: 'pin',
        pattern: String.raw`PIN (\d{4})`,
        secretGroup: 1,
        action: 'replace',
        required: [{ name: 'bank', withinLines: 1 }],
      },
      { name: 'bank', pattern: 'Bank', skipReport: true },
    ],
  });
  await expect(send('1234567812345678')).rejects.toThrow('SENSITIVE_SUBMISSION_DENIED');
  expect((await send('Bank\n\nPIN 4711')).prompt).toBe('Bank\n\nPIN 4711');
  expect((await send('Bank\nPIN 4711')).prompt).toMatch(/^NKSECRET:\S+\nPIN NKSECRET:pin:\w{24}$/);
  expect(outcomes).toEqual(['blocked', 'protected']);
});

test('only its own window cancels a held message, and a secret sent in plain is asked about once', async () => {
  const { send, nextHeld, submissions, outcomes } = setUp();
  const events: object[] = [];
  submissions.onEvent((event) => events.push(event));
  const cancelled = send(key);
  const { token, preview } = await nextHeld();
  expect(preview).toBe('*'.repeat(key.length));
  expect(
    ['other', 'page', 'page'].map((owner) =>
      inScope(() => submissions.denySensitiveSubmission(token, owner)),
    ),
  ).toEqual([false, true, false]);
  await expect(cancelled).rejects.toThrow('SENSITIVE_SUBMISSION_CANCELLED');
  expect(events.at(-1)).toMatchObject({ status: 'cancelled', source: 'user', preview, count: 1 });

  const sent = send(key);
  const { submissionId } = await nextHeld();
  inScope(() => submissions.resolve('chat', submissionId, 'plain'));
  expect([(await sent).prompt, (await send(key)).prompt]).toEqual([key, key]);
  expect(outcomes).toEqual(['blocked']);
});

test('without the detector a message is held, and starts back off', async () => {
  const { send, nextHeld, submissions, detector, clock } = setUp({}, 'missing.ts');
  const sent = send(key);
  expect(await nextHeld()).toMatchObject({ count: 0, canProtect: false, preview: '' });
  submissions.cancel();
  await expect(sent).rejects.toThrow('CANCELLED');
  for (const waitMs of [1000, 2000, 4000, 8000, 16_000, 30_000, 30_000]) {
    clock.now += waitMs - 1;
    await expect(detector.ready()).rejects.toThrow('detector_backoff');
    clock.now += 1;
    await expect(detector.ready()).rejects.toThrow('detector_unavailable');
  }
});

test('a tool gets the secret, and neither its result nor its error gives it away', async () => {
  const { tools, vault, center } = setUp();
  const context = {
    identityScope: scope,
    signal: new AbortController().signal,
    canAsk: false,
    restoresInput: true,
  };
  const call = <Result>(input: { text: string }, run: (text: string) => Promise<Result>) =>
    tools.executeWithSensitiveCredentials(input, 'chat', ({ text }) => run(text), context);
  const token = await call({ text: '' }, async () => key);
  expect(vault.listTokens('chat')).toEqual([token]);
  expect(await call({ text: token }, async (text) => [text === key, text])).toEqual([true, token]);
  const failing = call({ text: token }, async (text) => {
    center.isOn = false;
    throw new Error('Refused', { cause: new Error(text) });
  });
  await expect(failing).rejects.toThrow(`Refused: ${token}`);
});
